import { beforeAll, expect, test, vi } from 'vitest'
import { $http, type PagedContent } from '@/common/http'
import { toComparableString } from '@/common/values'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { editorFolders, enterLine, openEditor, useStandInServer } from '@/testing/desk'

useStandInServer()

/** Whether the server sends numbers as strings with four decimals, as some databases do. */
let asTexts = false
const numberToText = (_: string, value: unknown) => (typeof value === 'number' ? value.toFixed(4) : value)
beforeAll(() => {
  const ask = fetch
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const reply = await (await ask(...request)).text()
    return new Response(asTexts ? JSON.stringify(JSON.parse(reply, numberToText)) : reply)
  })
})

test('in all features, a document looks the same whether the server sends numbers or strings', async () => {
  let read = 0
  for (const folder of editorFolders) {
    const { voucherType } = await openEditor(folder)
    const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', { voucherType })
    const id = content?.content?.find(({ state }) => getEnumKey(state) === 'NOAUDIT')?.id
    if (!id) continue
    const entered = async (isText: boolean) => {
      asTexts = isText
      const page = await openEditor(folder, { id })
      if (!(page instanceof GoodsEntry) || !(await page.init()) || !page.tableData[0]) return undefined
      const came = page.tableData.map(line => page.getColumnTexts(line))
      const { line } = await enterLine(page, page.tableData[0], { count: '3' })
      return [came, page.getColumnTexts(line), page.totals, toComparableString(line)]
    }
    const asNumbers = await entered(false)
    if (asNumbers) read++
    expect(await entered(true), folder).toEqual(asNumbers)
    asTexts = false
  }
  expect(read).toBeGreaterThan(40)
}, 60_000)
