import { $http } from '@/common/http'
import { money } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { approverRow, createTextCardRow, creatorRow, type DocumentCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOptionField } from '@/select-model/search-fields'

const ALL = '全部状态'
const states = [
  { value: '', text: ALL },
  { value: 'NORMAL', text: '待审核' },
  { value: 'CHECKED', text: '已审核' },
]
const createAmountRow = (label: string, key: string): DocumentCardRow => ({
  label,
  text: row => money(row[key]),
  isHalfWidth: true,
})
const isUnapproved = (row: { state?: unknown }) => getEnumKey(row.state) === 'NORMAL'

export default {
  title: '大客户结算单',
  priceKind: null,
  defUrl: 'ls/wholesale/settleOrders/queryOrders',
  deleteRow: ({ id }) => $http.delete(`ls/wholesale/settleOrders/${encodeURIComponent(id)}`),
  permissionPrefix: 'mobile:wholesales:wholesaleSettlement:',
  createPermission: 'add',
  fields: [
    createDocumentNumberField('keyword'),
    { ...createOptionField('状态', states, { isHiddenWhenCollapsed: false }), hasClear: false },
  ],
  initialValues: { stateText: ALL },
  hasStateField: false,
  states: [
    { value: 'NORMAL', text: '未审核', tone: 'warning' },
    { value: 'CHECKED', text: '已审核', tone: 'good' },
  ],
  rows: [
    createTextCardRow('客户', 'customerName'),
    createAmountRow('单据金额合计', 'orderAmount'),
    { ...createAmountRow('结算金额合计', 'payAmount'), isBold: true },
    createAmountRow('优惠金额合计', 'giftAmount'),
    createAmountRow('未付金额合计', 'unpaidMoney'),
    createTextCardRow('支付方式', 'payName'),
    creatorRow,
    { ...approverRow, isShown: row => !isUnapproved(row) },
  ],
  footerRow: null,
  totals: [],
  buttons: [
    { ...viewButton, permission: 'show' },
    { ...editButton, permission: 'edit', isShown: isUnapproved },
    { ...deleteButton, permission: 'destroy', isShown: isUnapproved },
  ],
} satisfies ListKind
