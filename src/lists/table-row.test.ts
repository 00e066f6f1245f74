import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import { storage } from '@/platform/storage'
import type { DocumentCardRow } from './card-rows'
import * as cardRows from './card-rows'
import TableRow from './TableRow.vue'

const moments = { orderTime: '2026-12-01 00:00:00', operatorTime: '2026-12-02 09:30', checkTime: '2026-12-03 10:00' }
const row = { id: '1', count: 0, name: null, ...moments } as unknown as DocumentRow
const broken = () => {
  throw new Error('there is nothing to make a value of')
}

test.each<[string, DocumentCardRow, string]>([
  ['shows a quantity of 0', { label: '数量', text: ({ count }) => count }, '数量：0'],
  ['renders nothing without a value', { label: '名称', text: ({ name }) => name }, ''],
  ['renders nothing without words', { label: '状态', getStatusLabels: () => [undefined] }, ''],
  ['shows the date of a document without the time', cardRows.createDateCardRow('日期'), '日期：2026-12-01'],
  [
    'shows when it was created and approved',
    { ...cardRows.creationAndApprovalRow, label: '时间' },
    '时间：2026-12-02 09:30 / 2026-12-03 10:00',
  ],
  [
    'does not compute a hidden value',
    { label: '状态', isShown: () => false, text: broken, getStatusLabels: broken },
    '',
  ],
])('%s', async (_, field, shown) => {
  const html = await renderToString(createSSRApp(TableRow, { field, row, priceKind: null }))
  expect(html.replace(/<[^>]*>/g, '')).toBe(shown)
})

const document = {
  ...{
    supplierName: '云岭',
    merchantName: '总店',
    warehouseName: '仓库A',
    centreName: '中心',
    centreWarehouseName: '仓库B',
  },
  ...{ count: 12, amount: 96.5, operatorName: '王', operatorTime: '9:30', checkName: '李', state: { key: 'AUDIT' } },
  ...{ paymentState: { key: 'SETTLED_PARTIAL' }, paymentSettleState: { key: 'PAYOFF' }, useState: '0' },
  ...{ validityTime: '2026-05-01', kind: 'B' },
}
const { createReceiptStateCardRow, createStatusCardRow, getPaymentStatus, getReconciliationStatus } = cardRows
const kinds = { A: { text: '甲', tone: 'good' }, B: { text: '乙', tone: 'busy' } } as const

test.each<[string, DocumentCardRow, object?]>([
  ['供应商：云岭', cardRows.supplierRow],
  ['机构：总店（仓库A）', cardRows.createOrganisationCardRow('机构')],
  ['机构：总店', cardRows.createOrganisationCardRow('机构'), { warehouseName: undefined }],
  ['配送中心：中心（仓库B）', cardRows.centreRow],
  ['数量：12', cardRows.createQuantityCardRow('数量')],
  ['数量金额：12 / 96.50', cardRows.createQuantityAmountCardRow()],
  ['合计：96.5 / 12.00', cardRows.createQuantityAmountCardRow('合计', 'amount', 'count')],
  ['', cardRows.createDateCardRow('日期')],
  ['制单：王(9:30)', cardRows.creatorRow],
  ['审核：李', cardRows.approverRow],
  ['类型：乙 busy', createStatusCardRow('类型', 'kind', kinds, 'A')],
  ['类型：甲 good', createStatusCardRow('类型', 'kind', kinds, 'A'), { kind: undefined }],
  [
    '结算：部分对账 warning/已结清 good',
    { label: '结算', getStatusLabels: row => [getReconciliationStatus(row), getPaymentStatus(row)] },
  ],
  ['验收状态：已过期 danger', createReceiptStateCardRow('danger')],
  ['', createReceiptStateCardRow('danger'), { state: { key: 'NOAUDIT' } }],
])('a line of a card shows “%s”', async (shown, field, changes = {}) => {
  const props = { field, row: { ...document, ...changes }, priceKind: 'COST_PRICE' }
  const html = await renderToString(createSSRApp(TableRow, props))
  const withTones = html.replace(/<span class="(good|busy|warning|danger|faint)"[^>]*>([^<]*)/g, '$2 $1')
  expect(withTones.replace(/<[^>]*>/g, '')).toBe(shown)
})

test('only a value with details is a button', async () => {
  for (const details of [undefined, () => {}]) {
    const field: DocumentCardRow = { ...cardRows.supplierRow, getDetailsAction: () => details }
    const html = await renderToString(createSSRApp(TableRow, { field, row: document, priceKind: null }))
    expect(html.includes('<button')).toBe(details !== undefined)
  }
})

test('the amounts of a card are hidden from users who may not see the prices', () => {
  storage.setJson('info', { excludePrices: ['COST_PRICE'] })
  const { text } = cardRows.createQuantityAmountCardRow()
  const row = document as unknown as DocumentRow
  expect([text?.(row, 'COST_PRICE'), text?.(row, 'PURCHASE_PRICE')]).toEqual(['12 / --', '12 / 96.50'])
  storage.remove('info')
})
