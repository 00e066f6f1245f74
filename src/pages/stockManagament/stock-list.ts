import type { ListKind } from '@/documents/list/list-kind'
import { createDateCardRow, createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

interface StockListOptions {
  title: string
  voucherType: string
  /** The beginning of the labels. It says what happens to the products, for example "报损" (damaged). */
  labelPrefix: string
}

/** Creates the definition of a list of documents that move products into or out of a warehouse without a purchase or sale. */
export const createStockListDefinition = ({ title, voucherType, labelPrefix }: StockListOptions): ListKind => ({
  title,
  voucherType,
  priceKind: 'COST_PRICE',
  fields: [
    createDocumentNumberField('keyword'),
    createOrganisationField(`${labelPrefix}机构`),
    createWarehouseField(`${labelPrefix}仓库`),
  ],
  rows: [
    createOrganisationCardRow(`${labelPrefix}机构`),
    createDateCardRow(`${labelPrefix}日期`),
    createQuantityAmountCardRow(),
  ],
})
