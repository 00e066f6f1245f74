import type { ListKind } from '@/documents/list/list-kind'
import { createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '库存初始单',
  voucherType: 'SL_STOCK_INIT',
  priceKind: 'COST_PRICE',
  fields: [createDocumentNumberField(), createOrganisationField('初始机构'), createWarehouseField('初始仓库')],
  rows: [createOrganisationCardRow('初始机构'), createQuantityAmountCardRow()],
} satisfies ListKind
