import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { day, field } from '@/lists/card-rows'
import { documentNo, organisationField } from '@/select-model/search-fields'

export default {
  title: '折扣申请单',
  voucherType: 'SL_GOODS_DISCOUNT_CODE',
  priceKind: null,
  fields: [documentNo(), organisationField('适用机构')],
  states: [noAudit, audited],
  rows: [field('适用机构', 'merchantName'), day('到期日期', 'expireAt')],
  totals: [],
} satisfies ListKind
