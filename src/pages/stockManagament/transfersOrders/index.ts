import type { ListKind } from '@/documents/list/list-kind'
import { createDateCardRow, createQuantityAmountCardRow, createTextCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '库存调拨单',
  voucherType: 'SL_TRANSFER',
  priceKind: 'COST_PRICE',
  fields: [
    createDocumentNumberField(),
    createOrganisationField('调拨机构'),
    createWarehouseField('调出仓库', { keyPrefix: 'outWarehouse' }),
    createWarehouseField('调入仓库', { keyPrefix: 'inWarehouse' }),
  ],
  rows: [
    createTextCardRow('调拨机构', 'merchantName'),
    createTextCardRow('调出仓库', 'transferOutName'),
    createTextCardRow('调入仓库', 'transferInName'),
    createDateCardRow('调拨日期'),
    createQuantityAmountCardRow(),
  ],
} satisfies ListKind
