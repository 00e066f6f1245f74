import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

interface Words {
  title: string
  voucherType: string
  /** What happens to the products, for example "报损". The labels start with this word. */
  word: string
}

/** Creates the list of documents that move products into or out of a warehouse without a purchase or sale. */
export const stockList = ({ title, voucherType, word }: Words): ListKind => ({
  title,
  voucherType,
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField(`${word}机构`), warehouseField(`${word}仓库`)],
  rows: [place(`${word}机构`), day(`${word}日期`), countAndAmount()],
})
