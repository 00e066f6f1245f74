import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { countAndAmountRow, organisationRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '快速盘点单',
  voucherType: 'SL_QUICK_INVENTORY',
  priceKind: 'COST_PRICE',
  fields: [documentNumberField('keyword'), organisationField('盘点机构'), warehouseField('盘点仓库')],
  states: [noAudit, audited],
  rows: [organisationRow('盘点机构'), countAndAmountRow()],
} satisfies ListKind
