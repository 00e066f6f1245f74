import { audited, inReview, type ListKind, noAudit } from '@/documents/list/list-kind'
import { countAndAmount, field, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '退货采集单',
  voucherType: 'SL_REFUND_COLLECT',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNo(),
    { key: 'title', placeholder: '请输入单据摘要', icon: 'icondingdan', folded: true },
    organisationField('采集机构', {}, {}),
    warehouseField('采集仓库'),
  ],
  states: [noAudit, audited, inReview],
  stateHint: '请选择状态',
  rows: [field('单据摘要', 'title'), place('采集机构'), countAndAmount()],
} satisfies ListKind
