import { shallowReactive } from 'vue'
import { formatAmount, money } from '@/common/number-format'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import type { Option } from '@/select-model'
import { createDocumentNumberField, createOptionField, createWarehouseField } from '@/select-model/search-fields'

const ALL_STATES = '全部状态'
const stateOptions = [
  { value: '', text: ALL_STATES },
  { value: 'NOAUDIT', text: '待审核' },
  { value: 'AUDIT', text: '已审核' },
]
const adjustTypeOptions = shallowReactive<Option[]>([])

const createPersonAndTimeRow = (label: string, role: 'operator' | 'check'): DocumentCardRow => ({
  label,
  text: row => `${row[`${role}Name`] ?? ''}（${row[`${role}Time`] ?? ''}）`,
  isShown: row => role === 'operator' || getEnumKey(row.state) !== 'NOAUDIT',
})

export default {
  title: '库存调整单',
  priceKind: 'COST_PRICE',
  defUrl: 'stocks/storeAdjustOrders',
  permissionPrefix: 'mobile:stocks:stockAdjust:',
  // the search values include the displayed texts of the chosen options, but the server only needs their ids
  fetchPage: (page, size, { stateText, typeText, warehouseName, ...query }) =>
    requestPage<DocumentRow>('stocks/storeAdjustOrders/queryList', { 'page.pn': page, 'page.size': size, ...query }),
  fields: [
    createDocumentNumberField('keyword'),
    { ...createWarehouseField('仓库', { isHiddenWhenCollapsed: false }), isEnabled: undefined },
    createOptionField('状态', stateOptions, { placeholder: '请选择单据状态' }),
    createOptionField('调整类型', adjustTypeOptions, { keyPrefix: 'type' }),
  ],
  initialValues: { stateText: ALL_STATES },
  hasStateField: false,
  states: [
    { value: 'NOAUDIT', text: '待审核', tone: 'warning' },
    { value: 'AUDIT', text: '已审核', tone: 'good' },
  ],
  optionUrl: 'stocks/storeAdjustOrders/indexSearchData',
  optionLists: { storeOrderTypes: adjustTypeOptions },
  rows: [
    { label: '调整类型', text: row => (row.type as { text?: string } | undefined)?.text },
    createTextCardRow('调整仓库', 'warehouseName'),
    createTextCardRow('创建机构', 'createMerchantName'),
    { label: '单据数量', text: row => money(row.stockCount), isBold: true },
    { label: '单据金额', text: (row, kind) => formatAmount(row.amountYuan, kind), isBold: true },
    createPersonAndTimeRow('制单', 'operator'),
    createPersonAndTimeRow('审核', 'check'),
  ],
  footerRow: null,
  totals: [
    { label: '数量合计', key: 'stockCount', format: count => money(count) },
    { label: '金额合计', key: 'amountYuan', format: formatAmount },
  ],
  buttons: [{ ...viewButton, permission: '' }, editButton, { ...deleteButton, permission: 'destroy' }],
} satisfies ListKind
