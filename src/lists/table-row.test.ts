import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import { createDateCardRow, creationAndApprovalRow, type DocumentCardRow } from './card-rows'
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
  ['shows the date of a document without the time', createDateCardRow('日期'), '日期：2026-12-01'],
  [
    'shows when it was created and approved',
    { ...creationAndApprovalRow, label: '时间' },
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
