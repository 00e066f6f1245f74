import { $http } from '@/common/http'
import { money } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { approverRow, type CardRow, creatorRow, textRow } from '@/lists/card-rows'
import { documentNumberField, optionField } from '@/select-model/search-fields'

const ALL = '全部状态'
const states = [
  { value: '', text: ALL },
  { value: 'NORMAL', text: '待审核' },
  { value: 'CHECKED', text: '已审核' },
]
const amount = (label: string, key: string): CardRow => ({ label, text: row => money(row[key]), half: true })
const isOpen = (row: { state?: unknown }) => getEnumKey(row.state) === 'NORMAL'

export default {
  title: '大客户结算单',
  priceKind: null,
  defUrl: 'ls/wholesale/settleOrders/queryOrders',
  remove: ({ id }) => $http.delete(`ls/wholesale/settleOrders/${encodeURIComponent(id)}`),
  permissions: 'mobile:wholesales:wholesaleSettlement:',
  creates: 'add',
  fields: [documentNumberField('keyword'), { ...optionField('状态', states, { folded: false }), hasClear: false }],
  values: { stateText: ALL },
  stateHint: null,
  states: [
    { value: 'NORMAL', text: '未审核', tone: 'warning' },
    { value: 'CHECKED', text: '已审核', tone: 'good' },
  ],
  rows: [
    textRow('客户', 'customerName'),
    amount('单据金额合计', 'orderAmount'),
    { ...amount('结算金额合计', 'payAmount'), strong: true },
    amount('优惠金额合计', 'giftAmount'),
    amount('未付金额合计', 'unpaidMoney'),
    textRow('支付方式', 'payName'),
    creatorRow,
    { ...approverRow, isShown: row => !isOpen(row) },
  ],
  footerRow: null,
  totals: [],
  buttons: [
    { ...viewButton, code: 'show' },
    { ...editButton, code: 'edit', isShown: isOpen },
    { ...deleteButton, code: 'destroy', isShown: isOpen },
  ],
} satisfies ListKind
