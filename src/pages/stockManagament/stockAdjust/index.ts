import { shallowReactive } from 'vue'
import { amountFormat, money } from '@/common/number-format'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { type CardRow, textRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import type { Option } from '@/select-model'
import { documentNumberField, optionField, warehouseField } from '@/select-model/search-fields'

const ALL_STATES = '全部状态'
const states = [
  { value: '', text: ALL_STATES },
  { value: 'NOAUDIT', text: '待审核' },
  { value: 'AUDIT', text: '已审核' },
]
const types = shallowReactive<Option[]>([])

const createPersonRow = (label: string, role: 'operator' | 'check'): CardRow => ({
  label,
  text: row => `${row[`${role}Name`] ?? ''}（${row[`${role}Time`] ?? ''}）`,
  isShown: row => role === 'operator' || getEnumKey(row.state) !== 'NOAUDIT',
})

export default {
  title: '库存调整单',
  priceKind: 'COST_PRICE',
  defUrl: 'stocks/storeAdjustOrders',
  permissions: 'mobile:stocks:stockAdjust:',
  // the search values include the displayed texts of the chosen options, but the server only needs their ids
  fetchPage: (page, size, { stateText, typeText, warehouseName, ...query }) =>
    requestPage<DocumentRow>('stocks/storeAdjustOrders/queryList', { 'page.pn': page, 'page.size': size, ...query }),
  fields: [
    documentNumberField('keyword'),
    { ...warehouseField('仓库', { folded: false }), isEnabled: undefined },
    optionField('状态', states, { placeholder: '请选择单据状态' }),
    optionField('调整类型', types, { name: 'type' }),
  ],
  values: { stateText: ALL_STATES },
  stateHint: null,
  states: [
    { value: 'NOAUDIT', text: '待审核', tone: 'warning' },
    { value: 'AUDIT', text: '已审核', tone: 'good' },
  ],
  optionUrl: 'stocks/storeAdjustOrders/indexSearchData',
  options: { storeOrderTypes: types },
  rows: [
    { label: '调整类型', text: row => (row.type as { text?: string } | undefined)?.text },
    textRow('调整仓库', 'warehouseName'),
    textRow('创建机构', 'createMerchantName'),
    { label: '单据数量', text: row => money(row.stockCount), strong: true },
    { label: '单据金额', text: (row, kind) => amountFormat(row.amountYuan, kind), strong: true },
    createPersonRow('制单', 'operator'),
    createPersonRow('审核', 'check'),
  ],
  footerRow: null,
  totals: [
    { label: '数量合计', key: 'stockCount', show: count => money(count) },
    { label: '金额合计', key: 'amountYuan', show: amountFormat },
  ],
  buttons: [{ ...viewButton, code: '' }, editButton, { ...deleteButton, code: 'destroy' }],
} satisfies ListKind
