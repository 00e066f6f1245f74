import { approvedState, unapprovedState, voidState } from '@/documents/list/list-kind'
import { createStatusCardRow, type DocumentCardRow, isApproved } from '@/lists/card-rows'
import { createDeliverySearchFields, createOptionField } from '@/select-model/search-fields'

/** Creates the search fields for the lists of deliveries and returns. `labelPrefix` is "要货" (for deliveries) or "退货" (for returns). */
export const createDeliveryListFields = (labelPrefix: string) => [
  ...createDeliverySearchFields(labelPrefix),
  createOptionField('单据状态', [unapprovedState, approvedState, voidState], {
    placeholder: '请选择状态',
    isHiddenWhenCollapsed: false,
  }),
]

/** The status of a delivery that the server sends without one. */
const DEFAULT_STATUS = 'NORMAL'

/** Shows how much of a delivery has been reconciled with the centre's statement of account. */
export const reconciliationRow: DocumentCardRow = {
  ...createStatusCardRow(
    '对账状态',
    'statementState',
    {
      NORMAL: { text: '未对账', tone: 'faint' },
      NO: { text: '无需对账', tone: 'faint' },
      SETTLED_PARTIAL: { text: '部分对账', tone: 'danger' },
      SETTLED: { text: '全部对账', tone: 'good' },
    },
    DEFAULT_STATUS,
  ),
  isHalfWidth: true,
}
/** Creates the card row that shows how much of a delivery has been paid. The lists have different words for "paid in full". */
export const createPaymentRow = (paidText: string): DocumentCardRow => ({
  ...createStatusCardRow(
    '结算状态',
    'settleState',
    {
      NORMAL: { text: '未结算', tone: 'faint' },
      NO: { text: '无需结算', tone: 'faint' },
      PAY_PARTIAL: { text: '部分结算', tone: 'danger' },
      PAYOFF: { text: paidText, tone: 'good' },
    },
    DEFAULT_STATUS,
  ),
  isHalfWidth: true,
})
/** Shows whether the store has accepted an approved delivery. */
export const acceptanceStateRow: DocumentCardRow = {
  ...createStatusCardRow('验收状态', 'confirmState', {
    NO: { text: '未验收', tone: 'warning' },
    RECHECK: { text: '待复审', tone: 'danger' },
    FINISH: { text: '已验收', tone: 'good' },
  }),
  isShown: isApproved,
  isBadge: true,
}
