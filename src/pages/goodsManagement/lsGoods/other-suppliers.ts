import type { EnumValue } from '@/common/voucher'
import { definePicker } from '@/select-model/picker'

/** One of a product's suppliers, but not the default one. */
export interface OtherSupplier {
  id: string
  supplierName: string
  type?: EnumValue
  linker?: string
  phone?: string
}

/** Lets the user choose a new default supplier for a product, after a change of the product type has removed the old one. */
export const DelSupplier = definePicker(({ supplier }: { supplier: readonly OtherSupplier[] }) => ({
  title: '默认供应商',
  url: '',
  createQuery: () => ({}),
  fixedRows: supplier,
  getRowContent: ({ supplierName, linker, phone }: OtherSupplier) => ({
    title: supplierName,
    details: [`/  ${linker || '--'}  /  ${phone || '--'}`],
  }),
}))
