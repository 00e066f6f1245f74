import { audited, type ListKind, noAudit } from '@/documents/list/list-kind'
import { dateRow, textRow } from '@/lists/card-rows'
import { documentNumberField, organisationField } from '@/select-model/search-fields'

export default {
  title: '折扣申请单',
  voucherType: 'SL_GOODS_DISCOUNT_CODE',
  priceKind: null,
  fields: [documentNumberField(), organisationField('适用机构')],
  states: [noAudit, audited],
  rows: [textRow('适用机构', 'merchantName'), dateRow('到期日期', 'expireAt')],
  totals: [],
} satisfies ListKind
