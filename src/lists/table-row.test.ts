import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import {
  approverRow,
  createDateCardRow,
  createOrganisationCardRow,
  creationAndApprovalRow,
  type DocumentCardRow,
  type StatusLabel,
} from './card-rows'
import TableRow from './TableRow.vue'

const moments = { orderTime: '2026-12-01 00:00:00', operatorTime: '2026-12-02 09:30', checkTime: '2026-12-03 10:00' }
const row = {
  id: '1',
  count: 0,
  name: null,
  merchantName: '总店',
  checkName: '李',
  ...moments,
} as unknown as DocumentRow
const statusLabels: StatusLabel[] = [
  { text: '部分对账', tone: 'warning' },
  { text: '已结清', tone: 'good' },
]
const broken = () => {
  throw new Error('there is nothing to make a value of')
}

test.each<[string, DocumentCardRow, string]>([
  ['shows a quantity of 0', { label: '数量', text: ({ count }) => count }, '数量：0'],
  ['renders nothing without a value', { label: '名称', text: ({ name }) => name }, ''],
  ['renders nothing without words', { label: '状态', getStatusLabels: () => [undefined] }, ''],
  [
    'shows each status in its colour',
    { label: '结算', getStatusLabels: () => statusLabels },
    '结算：部分对账 warning/已结清 good',
  ],
  ['shows an organisation without a warehouse', createOrganisationCardRow('机构'), '机构：总店'],
  ['shows the date of a document without the time', createDateCardRow('日期'), '日期：2026-12-01'],
  [
    'shows when it was created and approved',
    { ...creationAndApprovalRow, label: '时间' },
    '时间：2026-12-02 09:30 / 2026-12-03 10:00',
  ],
  ['shows who approved it, and when', approverRow, '审核：李(2026-12-03 10:00)'],
  [
    'does not compute a hidden value',
    { label: '状态', isShown: () => false, text: broken, getStatusLabels: broken },
    '',
  ],
])('%s', async (_, field, shown) => {
  const html = await renderToString(createSSRApp(TableRow, { field, row, priceKind: null }))
  const withColours = html.replace(/<span class="(good|warning)"[^>]*>([^<]*)/g, '$2 $1')
  expect(withColours.replace(/<[^>]*>/g, '')).toBe(shown)
})

test('only a value with details is a button', async () => {
  for (const details of [undefined, () => {}]) {
    const field: DocumentCardRow = { label: '名称', text: () => '甲', getDetailsAction: () => details }
    const html = await renderToString(createSSRApp(TableRow, { field, row, priceKind: null }))
    expect(html.includes('<button')).toBe(details !== undefined)
  }
})
