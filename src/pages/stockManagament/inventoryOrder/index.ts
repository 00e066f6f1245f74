import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { organisationRow, quantityRow, textRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '盘点录入单',
  voucherType: 'SL_CHECK_LR',
  priceKind: null,
  fields: [documentNumberField('keyword'), organisationField('盘点机构'), warehouseField('盘点仓库')],
  states: [noAudit, audited],
  rows: [textRow('盘点批号', 'checkVoucherNo'), organisationRow('盘点机构'), quantityRow('商品条数', 'detailCount')],
  totals: [],
} satisfies ListKind
