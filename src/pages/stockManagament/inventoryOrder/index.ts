import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { field, place, quantity } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '盘点录入单',
  voucherType: 'SL_CHECK_LR',
  priceKind: null,
  fields: [documentNo('keyword'), organisationField('盘点机构'), warehouseField('盘点仓库')],
  states: [noAudit, audited],
  rows: [field('盘点批号', 'checkVoucherNo'), place('盘点机构'), quantity('商品条数', 'detailCount')],
  totals: [],
} satisfies ListKind
