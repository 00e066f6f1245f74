import type { Enumerated } from '@/common/voucher'
import { definePicker } from '@/select-model/picker'

/** Another supplier of a product. */
export interface OtherSupplier {
  id: string
  supplierName: string
  type?: Enumerated
  linker?: string
  phone?: string
}

/** Lets the user choose a product's new supplier from its other suppliers, after they have removed the old one. */
export const DelSupplier = definePicker(({ supplier }: { supplier: readonly OtherSupplier[] }) => ({
  title: '默认供应商',
  url: '',
  query: () => ({}),
  fixedRows: supplier,
  text: ({ supplierName, linker, phone }: OtherSupplier) => ({
    head: supplierName,
    notes: [`/  ${linker || '--'}  /  ${phone || '--'}`],
  }),
}))
