import { expect, test } from 'vitest'
import { type Component, watch } from 'vue'
import { $http, type PagedContent } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { type Dialog, dialogs } from '@/platform/dialogs'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { SelectClientele, SelectDocuments, SelectGoods, SelectMerchant, SelectSupplier } from '@/select-model'
import { openEditor, useDesk } from '@/testing/desk'

useDesk()

const families = Object.keys(import.meta.glob('./**/add.ts')).map(path => path.slice(2, -'/add.ts'.length))

/** What the user chooses in each picker, time and again. A warehouse asks each time, and other rows name nobody. */
const things = new Map<Component, (given: Dialog['props']) => unknown>([
  [SelectSupplier, () => ({ id: '2001', name: '云岭食品' })],
  [
    SelectMerchant,
    ({ orgType }) => (orgType === '2' ? { id: '102', name: '配送中心' } : { id: '111', name: '人民路店' }),
  ],
  [SelectClientele, () => ({ id: '5001', name: '云杉食堂' })],
  [SelectGoods, () => ({ goodsId: '1159', name: '礼盒' })],
  [
    SelectDocuments,
    async ({ voucherType, query, refuses }) => {
      const offered = { voucherType, ...(query as object), 'page.pn': 1, 'page.size': 50 }
      const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', offered)
      const isOpen = (row: DocumentRow) => !(refuses as ((row: DocumentRow) => boolean) | undefined)?.(row)
      return content?.content?.filter(isOpen).slice(0, 1)
    },
  ],
])

/** Chooses a row's value; answers which pickers have opened and what was asked. */
async function choose(page: DocumentEditMixin, row: HeaderRow) {
  const [opened, asked]: [Dialog[], unknown[]] = [[], []]
  const stop = watch(
    () => dialogs.at(-1),
    async top => {
      if (!top) return
      if (top.component === QuestionDialog) asked.push(top.props.text)
      else opened.push(top)
      top.end(top.component === QuestionDialog || (await things.get(top.component)?.(top.props)))
    },
    { flush: 'sync' },
  )
  await page.selectDkRow(row)
  stop()
  return { opened, asked }
}

test('in all editors, who chooses the same once more is asked nothing, and loses nothing', async () => {
  const tried = new Set<Component>()
  for (const folder of families) {
    const page = await openEditor(folder)
    if (!(page instanceof DocumentEditMixin)) continue
    await page.init()
    for (const row of page.headerRows) {
      page.tableData = []
      const { opened } = await choose(page, row)
      const picker = opened.find(({ component }) => things.has(component))
      if (!picker) continue
      tried.add(picker.component)
      if (page.tableData.length === 0) page.tableData = [{ goodsItemId: '1041', name: '饼干', count: 1, price: 1 }]
      const state = () => [page.tableData, page.sourceFields.map(field => page.form[field])]
      const before = state()
      const again = await choose(page, row)
      expect(again.asked, `${folder}: ${row.label}`).toEqual([])
      expect(state(), `${folder}: ${row.label}`).toEqual(before)
      // where no tap ends the picker, earlier choices are ticked
      const ticks = again.opened.filter(({ component, props }) => component === SelectDocuments && !props.atOnce)
      for (const { props } of ticks) expect(props.chosen, `${folder}: ${row.label}, ticked`).toBeDefined()
    }
  }
  expect(tried.size).toBe(things.size)
}, 60_000)
