import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { type CardRow, isApproved, words } from '@/lists/card-rows'
import { deliveryFields, optionField } from '@/select-model/search-fields'

/** What deliveries and returns are searched by; "要货" or "退货" names the store's part. */
export const searchedDeliveries = (word: string) => [
  ...deliveryFields(word),
  optionField('单据状态', [noAudit, audited, voided], { placeholder: '请选择状态', folded: false }),
]

/** How far a delivery has been checked against the centre's statement, and paid; and what the store has said of it. */
export const reconciled: CardRow = {
  ...words(
    '对账状态',
    'statementState',
    {
      NORMAL: { text: '未对账', tone: 'faint' },
      NO: { text: '无需对账', tone: 'faint' },
      SETTLED_PARTIAL: { text: '部分对账', tone: 'danger' },
      SETTLED: { text: '全部对账', tone: 'good' },
    },
    'NORMAL',
  ),
  half: true,
}
export const settled = (payoff: string): CardRow => ({
  ...words(
    '结算状态',
    'settleState',
    {
      NORMAL: { text: '未结算', tone: 'faint' },
      NO: { text: '无需结算', tone: 'faint' },
      PAY_PARTIAL: { text: '部分结算', tone: 'danger' },
      PAYOFF: { text: payoff, tone: 'good' },
    },
    'NORMAL',
  ),
  half: true,
})
export const accepted: CardRow = {
  ...words('验收状态', 'confirmState', {
    NO: { text: '未验收', tone: 'warning' },
    RECHECK: { text: '待复审', tone: 'danger' },
    FINISH: { text: '已验收', tone: 'good' },
  }),
  shown: isApproved,
  state: true,
}
