import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, field } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '库存调拨单',
  voucherType: 'SL_TRANSFER',
  priceKind: 'COST_PRICE',
  fields: [
    documentNo(),
    organisationField('调拨机构'),
    warehouseField('调出仓库', { name: 'outWarehouse' }),
    warehouseField('调入仓库', { name: 'inWarehouse' }),
  ],
  rows: [
    field('调拨机构', 'merchantName'),
    field('调出仓库', 'transferOutName'),
    field('调入仓库', 'transferInName'),
    day('调拨日期'),
    countAndAmount(),
  ],
} satisfies ListKind
