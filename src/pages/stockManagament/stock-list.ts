import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmountRow, dateRow, organisationRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

interface StockListOptions {
  title: string
  voucherType: string
  /** The beginning of the labels. It says what happens to the products, for example "报损" (damaged). */
  labelPrefix: string
}

/** Creates the list of documents that move products into or out of a warehouse without a purchase or sale. */
export const createStockList = ({ title, voucherType, labelPrefix }: StockListOptions): ListKind => ({
  title,
  voucherType,
  priceKind: 'COST_PRICE',
  fields: [
    documentNumberField('keyword'),
    organisationField(`${labelPrefix}机构`),
    warehouseField(`${labelPrefix}仓库`),
  ],
  rows: [organisationRow(`${labelPrefix}机构`), dateRow(`${labelPrefix}日期`), countAndAmountRow()],
})
