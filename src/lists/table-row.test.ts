import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import { type CardRow, day, times } from './card-rows'
import TableRow from './TableRow.vue'

const moments = { orderTime: '2026-12-01 00:00:00', operatorTime: '2026-12-02 09:30', checkTime: '2026-12-03 10:00' }
const row = { id: '1', count: 0, name: null, ...moments } as unknown as DocumentRow
const broken = () => {
  throw new Error('there is nothing to make a value of')
}

test.each<[string, CardRow, string]>([
  ['a count of 0 is a value', { label: '数量', text: ({ count }) => count }, '数量：0'],
  ['a missing value takes no room', { label: '名称', text: ({ name }) => name }, ''],
  ['nor do missing words', { label: '状态', words: () => [undefined] }, ''],
  ['the day that a document is for', day('日期'), '日期：2026-12-01'],
  ['made, then approved', { ...times, label: '时间' }, '时间：2026-12-02 09:30 / 2026-12-03 10:00'],
  ['what is not shown is not asked', { label: '状态', shown: () => false, text: broken, words: broken }, ''],
])('%s', async (_, field, shown) => {
  const html = await renderToString(createSSRApp(TableRow, { field, row, priceKind: null }))
  expect(html.replace(/<[^>]*>/g, '')).toBe(shown)
})
