import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { countAndAmount, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '快速盘点单',
  voucherType: 'SL_QUICK_INVENTORY',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('盘点机构'), warehouseField('盘点仓库')],
  states: [noAudit, audited],
  rows: [place('盘点机构'), countAndAmount()],
} satisfies ListKind
