import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmountRow, dateRow, organisationRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

interface StockListOptions {
  title: string
  voucherType: string
  /** What happens to the products, for example "报损". The labels start with this word. */
  word: string
}

/** Creates the list of documents that move products into or out of a warehouse without a purchase or sale. */
export const createStockList = ({ title, voucherType, word }: StockListOptions): ListKind => ({
  title,
  voucherType,
  priceKind: 'COST_PRICE',
  fields: [documentNumberField('keyword'), organisationField(`${word}机构`), warehouseField(`${word}仓库`)],
  rows: [organisationRow(`${word}机构`), dateRow(`${word}日期`), countAndAmountRow()],
})
