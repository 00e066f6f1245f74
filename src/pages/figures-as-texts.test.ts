import { beforeAll, expect, test, vi } from 'vitest'
import { $http, type PagedContent } from '@/common/http'
import { valueKey } from '@/common/values'
import { type DocumentRow, keyOf } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { enterLine, folders, openEditor, useDesk } from '@/testing/desk'

useDesk()

/** Whether the server sends numbers as texts with four decimals, as some databases do. */
let asTexts = false
const told = (_: string, value: unknown) => (typeof value === 'number' ? value.toFixed(4) : value)
beforeAll(() => {
  const ask = fetch
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const reply = await (await ask(...request)).text()
    return new Response(asTexts ? JSON.stringify(JSON.parse(reply, told)) : reply)
  })
})

test('in all features, a document looks the same whether the server sends numbers or texts', async () => {
  let read = 0
  for (const folder of folders) {
    const { voucherType } = await openEditor(folder)
    const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', { voucherType })
    const id = content?.content?.find(({ state }) => keyOf(state) === 'NOAUDIT')?.id
    if (!id) continue
    const entered = async (isText: boolean) => {
      asTexts = isText
      const page = await openEditor(folder, { id })
      if (!(page instanceof GoodsEntry) || !(await page.init()) || !page.tableData[0]) return undefined
      const came = page.tableData.map(line => page.lineFigures(line))
      const { line } = await enterLine(page, page.tableData[0], { count: '3' })
      return [came, page.lineFigures(line), page.totals, valueKey(line)]
    }
    const asNumbers = await entered(false)
    if (asNumbers) read++
    expect(await entered(true), folder).toEqual(asNumbers)
    asTexts = false
  }
  expect(read).toBeGreaterThan(40)
}, 60_000)
