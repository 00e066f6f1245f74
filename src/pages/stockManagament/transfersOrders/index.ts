import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmountRow, dateRow, textRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '库存调拨单',
  voucherType: 'SL_TRANSFER',
  priceKind: 'COST_PRICE',
  fields: [
    documentNumberField(),
    organisationField('调拨机构'),
    warehouseField('调出仓库', { name: 'outWarehouse' }),
    warehouseField('调入仓库', { name: 'inWarehouse' }),
  ],
  rows: [
    textRow('调拨机构', 'merchantName'),
    textRow('调出仓库', 'transferOutName'),
    textRow('调入仓库', 'transferInName'),
    dateRow('调拨日期'),
    countAndAmountRow(),
  ],
} satisfies ListKind
