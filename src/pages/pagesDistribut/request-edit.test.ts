import { expect, test, vi } from 'vitest'
import { $http, type PagedContent } from '@/common/http'
import { sameId } from '@/common/ids'
import type { DocumentRow, GoodsLine } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { overlay } from '@/platform/overlay'
import { SelectMerchant, SelectWarehouse } from '@/select-model'
import { answer, enterLine, openEditor, openLine, say, typeInto, useDesk } from '@/testing/desk'
import type { RequestEdit } from './request-edit'

const desk = useDesk()

const header = { centreId: '101', merchantId: '111', warehouseId: '1111', purchaseId: '3001' }
const scheme = 'getMerchantCanRequire'
const free = (allowed: unknown) => ({
  status: 2000,
  content: { scheme: { settings: JSON.stringify({ validStockCountSubmitRequireOrder: allowed }) } },
})

async function asked(family: string, line: GoodsLine, reply?: object): Promise<[string, string]> {
  if (reply) await desk.order('on', { path: scheme, ...reply })
  const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`)
  await page.init()
  await page.apply({ header, lines: [{ goodsId: '1', name: '饼干', ...line }] })
  overlay.toast = ''
  await page.saveOrder('NOAUDIT')
  return [overlay.toast, page.state]
}

const tooMany = (word: string) => [`请检查单据，${word}数量不能大于可配送数量！`, '1']
const saved = ['保存成功', '2']
test.each<{ what: string; family?: string; line: GoodsLine; reply?: object; told: string[] }>([
  { what: 'more than the centre has', line: { count: 5, centreCount: 3 }, told: tooMany('要货') },
  { what: 'as many as it has', line: { count: 3, centreCount: 3 }, told: saved },
  { what: 'it has none: tomorrow it may', line: { count: 5, centreCount: 0 }, told: saved },
  { what: 'a scheme without limits', line: { count: 5, centreCount: 3 }, reply: { reply: free(true) }, told: saved },
  {
    what: 'a late scheme is waited for',
    line: { count: 5, centreCount: 3 },
    reply: { delay: 100 },
    told: tooMany('要货'),
  },
  { what: 'no scheme, no limit', line: { count: 5, centreCount: 3 }, reply: { refuse: true }, told: saved },
  {
    what: 'it takes none back',
    family: 'backRequireGood',
    line: { count: 1, centreCount: 0 },
    told: tooMany('退货'),
  },
  { what: 'a return without a limit', family: 'backRequireGood', line: { count: 1 }, told: saved },
  {
    what: 'no scheme: returns stay limited',
    family: 'backRequireGood',
    line: { count: 4, centreCount: 2 },
    reply: { refuse: true },
    told: tooMany('退货'),
  },
])('$what', async ({ family = 'LSrequireGood', line, reply, told }) =>
  expect(await asked(family, line, reply)).toEqual(told),
)

test.each([
  ['SL_REQUIRE_APPLY', 'LSrequireGood'],
  ['SL_REFUND_APPLY', 'backRequireGood'],
])('%s: goods that are no longer there are cleared, and the rest is saved', async (voucherType, family) => {
  const details = ['1053', '1041'].map(goodsItemId => ({ goodsItemId, count: 1 }))
  const { id } = await desk.order('document', { voucherType, voucher: header, details })
  await desk.order('exceptions', { dels: 1 })
  const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id: String(id) })
  await page.init()
  const [gone, left] = page.tableData.map(line => line.goodsId!)
  expect(await answer(DkCkOdGoods, { goods: [gone!], groups: [] })).toMatchObject({ authorityClean: true })
  await vi.waitFor(() => expect(page.tableData.map(line => line.goodsId)).toEqual([left]))
  await page.saveOrder('NOAUDIT')
  expect(page.state).toBe('2')
})

test('the limit stops a line on Enter; another centre takes the store, its goods and its scheme along', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header })
  const line = { goodsId: '1', name: '饼干', count: '5', centreCount: 3 }
  // a save waits for the scheme
  await page.saveOrder('NOAUDIT')
  expect(await page.confirmEdit(line, -1)).toBe(false)
  expect(overlay.toast).toBe('要货数量不能大于可配送数量！')
  await page.confirmEdit({ ...line, count: '3' }, -1)
  // who clears the figure that was refused has the one from before again
  const popup = openLine(page, page.tableData[0]!)
  await typeInto(popup, 'count', '5', 'enter', '')
  expect(await popup.changeValue('enter')).toMatchObject({ count: '3' })

  const pick = (id: string) =>
    Promise.all([page.selectDkRow(page.headerRows[0]!), answer(SelectMerchant, { id, name: '中心' })])
  await pick('101')
  expect([page.tableData.length, page.form.merchantId]).toEqual([1, '111'])
  await Promise.all([pick('102'), say(true)])
  expect([page.tableData.length, page.form.merchantId, page.form.warehouseId]).toEqual([0, '', ''])
  await pick('101')
  expect(page.form.centreId).toBe('101')
})

const storeRow = 1
const line = { goodsId: '1', name: '饼干', count: '5', centreCount: 3 }

test('what is gone on with in a later visit has its limit too', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  page.takeUp(header, [line], false)
  await page.saveOrder('NOAUDIT')
  expect(overlay.toast).toBe('请检查单据，要货数量不能大于可配送数量！')
})

test('a scheme that can no longer be read leaves the limit as it was', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [{ ...line, count: '3' }] })
  expect(await page.confirmEdit(line, 0)).toBe(false)
  await desk.order('on', { path: scheme, refuse: true })
  await page.saveOrder('NOAUDIT')
  expect(page.state).toBe('2')
  expect(await page.confirmEdit(line, 0)).toBe(false)
})

test('Enter and a save wait for a late scheme; a wait that is given up sends nothing', async () => {
  await desk.order('on', { path: scheme, delay: 300, times: 2 })
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [line] })
  const saving = page.saveOrder('NOAUDIT')
  overlay.masks[0]?.cancel?.()
  await saving
  expect(await desk.requests('vouchers/create')).toHaveLength(1)

  await page.apply({ header })
  // no scheme forbids what the centre has
  const within = page.confirmEdit({ ...line, count: '3' }, -1)
  expect([overlay.masks.length, await within]).toEqual([0, true])
  expect(await page.confirmEdit(line, -1)).toBe(false)

  // what another store is allowed says nothing of this one, however late it comes
  await desk.order('on', { path: scheme, delay: 50, reply: free(true) })
  for (const merchantId of ['112', '111']) await page.apply({ header: { merchantId } })
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(await page.confirmEdit(line, -1)).toBe(false)
})

test('the same store again changes nothing; before there are lines another centre keeps the store', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [line] })
  const pick = (row: number, id: string) =>
    Promise.all([page.selectDkRow(page.headerRows[row]!), answer(SelectMerchant, { id, name: '机构' })])
  await pick(storeRow, '111')
  expect([page.tableData.length, page.form.warehouseId]).toEqual([1, '1111'])
  expect(await desk.requests(scheme)).toHaveLength(2)

  await page.apply({ header, lines: [] })
  const [, offered] = await pick(0, '102')
  // the store stays, so it is asked for its own centres
  expect(offered).toMatchObject({ merchantId: '111' })
  expect([page.form.merchantId, page.form.warehouseId]).toEqual(['111', '1111'])
})

test('an urgency that the office leaves open goes out as it is shown', async () => {
  const voucher = { no: '', state: 'NOAUDIT' }
  await desk.order('on', { path: 'vouchers/create', reply: { status: 2000, content: { voucher } } })
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  expect(page.form.applyTypeText).toBe('普通要货')
  await page.apply({ header, lines: [{ ...line, count: '3' }] })
  await page.saveOrder('NOAUDIT')
  expect((await desk.requests('vouchers/create')).at(-1)?.body.voucher.applyType).toBe('0')
})

test("another warehouse's stock is not known before the goods are looked up there", async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/backRequireGood')
  await page.init()
  await page.apply({ header })
  await page.apply({ lines: [{ ...line, ratio: 12, stockCount: 18 }] })
  const stock = () => page.control({ item: page.tableData[0]!, type: 'edit', index: 0 }).choices()[0]?.text
  expect(stock()).toBe('1.50')
  const row = page.headerRows.find(({ field }) => field === 'warehouseName')
  await Promise.all([page.selectDkRow(row!), answer(SelectWarehouse, { id: '1112', name: '货架仓' })])
  expect(stock()).toBe('--')
})

test('goods that the centre no longer delivers are not found, others also further down', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header })
  page.hasEntry = false
  const { content } = await $http.get<PagedContent<GoodsLine>>('goods/goods/selectGoods', { state: 'DISABLED' })
  await page.getScanGoods(content?.content?.[0]?.code ?? '')
  expect(overlay.toast).toContain('未查询到商品')
  const [, lookUp] = await desk.requests('selectGoods')
  expect(Number(lookUp?.query['page.size'])).toBeGreaterThan(1)
})

const requests = [
  ['LSrequireGood', 'SL_REQUIRE_APPLY'],
  ['backRequireGood', 'SL_REFUND_APPLY'],
] as const

test.each(requests)('%s: an approved request says what its centre has made of it', async (family, voucherType) => {
  const told = async (deliveryState: string) => {
    const voucher = { ...header, state: 'AUDIT', deliveryState }
    const { id } = await desk.order('document', { voucherType, voucher, details: [{ goodsItemId: '1053', count: 3 }] })
    const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id, show: '1' })
    await page.init()
    return page.headerRows.find(({ label }) => label === '配送状态')?.value?.(page)
  }
  expect(await Promise.all(['NO', 'DELIVERY', 'EXPIRE'].map(told))).toEqual(['待配送', '已配货', '已过期'])
})

test.each(requests)(
  '%s: another quantity costs what the server says, the same one what it did',
  async (family, voucherType) => {
    const details = [{ goodsItemId: '1053', count: 3, price: 2, amount: 5.5 }]
    const { id } = await desk.order('document', { voucherType, voucher: header, details })
    const listed = async () => {
      const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', { voucherType })
      return Number(content?.content?.find(row => sameId(row.id, id))?.amount)
    }
    const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id })
    await page.init()
    for (const [count, amount] of [
      ['3', 5.5],
      ['6', 12],
    ] as const) {
      await enterLine(page, page.tableData[0]!, { count })
      await page.saveOrder('NOAUDIT')
      expect([page.state, await listed()]).toEqual(['2', amount])
    }
  },
)
