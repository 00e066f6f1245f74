import { approvedState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createDateCardRow, createTextCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField } from '@/select-model/search-fields'

export default {
  title: '折扣申请单',
  voucherType: 'SL_GOODS_DISCOUNT_CODE',
  priceKind: null,
  fields: [createDocumentNumberField(), createOrganisationField('适用机构')],
  states: [unapprovedState, approvedState],
  rows: [createTextCardRow('适用机构', 'merchantName'), createDateCardRow('到期日期', 'expireAt')],
  totals: [],
} satisfies ListKind
