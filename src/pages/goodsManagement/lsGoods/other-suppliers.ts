import type { Enumerated } from '@/common/voucher'
import { definePicker } from '@/select-model/picker'

/** Somebody else who delivers a goods. */
export interface OtherSupplier {
  id: string
  supplierName: string
  type?: Enumerated
  linker?: string
  phone?: string
}

/** Who becomes the supplier of a goods whose own was taken away. */
export const DelSupplier = definePicker(({ supplier }: { supplier: readonly OtherSupplier[] }) => ({
  title: '默认供应商',
  url: '',
  query: () => ({}),
  fixed: supplier,
  text: ({ supplierName, linker, phone }: OtherSupplier) => ({
    head: supplierName,
    notes: [`/  ${linker || '--'}  /  ${phone || '--'}`],
  }),
}))
