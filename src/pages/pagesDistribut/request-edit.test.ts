import { expect, test, vi } from 'vitest'
import { $http, type PagedContent } from '@/common/http'
import { isSameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, NEW_LINE, SAVE, SAVED } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { overlay } from '@/platform/overlay'
import { SelectMerchant, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import type { RequestEdit } from './request-edit'

const desk = useStandInServer()

const header = { centreId: '101', merchantId: '111', warehouseId: '1111', purchaseId: '3001' }
const scheme = 'getMerchantCanRequire'
const free = (allowed: unknown) => ({
  status: 2000,
  content: { scheme: { settings: JSON.stringify({ validStockCountSubmitRequireOrder: allowed }) } },
})

async function saveRequest(family: string, line: GoodsLine, reply?: object): Promise<[string, string]> {
  if (reply) await desk.sendCommand('on', { path: scheme, ...reply })
  const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`)
  await page.init()
  await page.apply({ header, lines: [{ goodsId: '1', name: '饼干', ...line }] })
  overlay.toast = ''
  await page.saveOrder(SAVE)
  return [overlay.toast, page.state]
}

const tooMany = (word: string) => [`请检查单据，${word}数量不能大于可配送数量！`, '1']
const saved = ['保存成功', '2']
test.each<{ what: string; family?: string; line: GoodsLine; reply?: object; told: string[] }>([
  { what: 'more than the centre’s stock fails', line: { count: 5, centreCount: 3 }, told: tooMany('要货') },
  { what: 'the centre’s whole stock is allowed', line: { count: 3, centreCount: 3 }, told: saved },
  { what: 'without any stock, there is no limit', line: { count: 5, centreCount: 0 }, told: saved },
  {
    what: 'the delivery scheme can allow more',
    line: { count: 5, centreCount: 3 },
    reply: { reply: free(true) },
    told: saved,
  },
  {
    what: 'a save waits for a slow scheme',
    line: { count: 5, centreCount: 3 },
    reply: { delay: 100 },
    told: tooMany('要货'),
  },
  {
    what: 'without a scheme, there is no limit',
    line: { count: 5, centreCount: 3 },
    reply: { refuse: true },
    told: saved,
  },
  {
    what: 'a return above the limit fails',
    family: 'backRequireGood',
    line: { count: 1, centreCount: 0 },
    told: tooMany('退货'),
  },
  { what: 'a return without a limit is saved', family: 'backRequireGood', line: { count: 1 }, told: saved },
  {
    what: 'returns have a limit without a scheme',
    family: 'backRequireGood',
    line: { count: 4, centreCount: 2 },
    reply: { refuse: true },
    told: tooMany('退货'),
  },
])('$what', async ({ family = 'LSrequireGood', line, reply, told }) =>
  expect(await saveRequest(family, line, reply)).toEqual(told),
)

test.each([
  ['SL_REQUIRE_APPLY', 'LSrequireGood'],
  ['SL_REFUND_APPLY', 'backRequireGood'],
])('%s: deleted products are removed, and the rest can be saved', async (voucherType, family) => {
  const details = ['1053', '1041'].map(goodsItemId => ({ goodsItemId, count: 1 }))
  const { id } = await desk.sendCommand('document', { voucherType, voucher: header, details })
  await desk.sendCommand('exceptions', { dels: 1 })
  const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id: String(id) })
  await page.init()
  const [gone, left] = page.tableData.map(line => line.goodsId!)
  // the server may send ids as numbers
  const invalid = { goods: [Number(gone)], groups: [] }
  expect(await answerDialog(DkCkOdGoods, invalid)).toMatchObject({ authorityClean: true })
  await vi.waitFor(() => expect(page.tableData.map(line => line.goodsId)).toEqual([left]))
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
})

test('Enter rejects a quantity above the limit; another centre clears the store, its warehouse and the lines', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header })
  const line = { goodsId: '1', name: '饼干', count: '5', centreCount: 3 }
  // without lines, nothing is saved
  await page.saveOrder(SAVE)
  expect(await page.confirmEdit(line, NEW_LINE)).toBe(false)
  expect(overlay.toast).toBe('要货数量不能大于可配送数量！')
  await page.confirmEdit({ ...line, count: '3' }, NEW_LINE)
  // if the user clears the rejected quantity, the previous one returns
  const popup = openLinePopup(page, page.tableData[0]!)
  await typeIntoField(popup, 'count', '5', 'enter', '')
  expect(await popup.changeValue('enter')).toMatchObject({ count: '3' })

  const pick = (id: string) =>
    Promise.all([page.selectDkRow(page.headerRows[0]!), answerDialog(SelectMerchant, { id, name: '中心' })])
  await pick('101')
  expect([page.tableData.length, page.form.merchantId]).toEqual([1, '111'])
  const [, question] = await Promise.all([pick('102'), answerQuestion(true)])
  expect(question).toBe('切换配送中心将清空单据明细,您确定切换吗?')
  expect([page.tableData.length, page.form.merchantId, page.form.warehouseId]).toEqual([0, '', ''])
  await pick('101')
  expect(page.form.centreId).toBe('101')
})

const storeRow = 1
const line = { goodsId: '1', name: '饼干', count: '5', centreCount: 3 }

test('the limit also applies to a restored draft', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  page.restoreDraft(header, [line], false)
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请检查单据，要货数量不能大于可配送数量！')
})

test('the delivery scheme also applies to a request that was saved before', async () => {
  const details = [{ goodsItemId: '1053', count: 3 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_REFUND_APPLY', voucher: header, details })
  await desk.sendCommand('on', { path: scheme, reply: free(true) })
  const page = await openEditor<RequestEdit>('pagesDistribut/backRequireGood', { id })
  await page.init()
  expect(await page.confirmEdit(line, 0)).toBe(true)
})

test('the limit stays as it was if the delivery scheme can’t be loaded again', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [{ ...line, count: '3' }] })
  expect(await page.confirmEdit(line, 0)).toBe(false)
  await desk.sendCommand('on', { path: scheme, refuse: true })
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  expect(await page.confirmEdit(line, 0)).toBe(false)
})

test.each([{ merchantId: '112' }, { centreId: '102' }])(
  'the delivery scheme doesn’t apply to another store or centre: %o',
  async other => {
    const page = await openEditor<RequestEdit>('pagesDistribut/backRequireGood')
    await page.init()
    await desk.sendCommand('on', { path: scheme, reply: free(true) })
    await page.apply({ header })
    expect(await page.confirmEdit({ ...line, centreCount: 0 }, NEW_LINE)).toBe(true)
    // the centre has no scheme for the store
    await desk.sendCommand('on', { path: scheme, reply: { status: 2000, content: {} } })
    await page.apply({ header: other })
    expect(await page.confirmEdit({ ...line, centreCount: 0 }, NEW_LINE)).toBe(false)
  },
)

test('Enter and a save wait for a slow delivery scheme; if the user cancels the wait, nothing is sent', async () => {
  await desk.sendCommand('on', { path: scheme, delay: 300, times: 2 })
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [line] })
  const saving = page.saveOrder(SAVE)
  overlay.spinners[0]?.cancel?.()
  await saving
  expect(await desk.getRequests('vouchers/create')).toHaveLength(1)

  await page.apply({ header })
  // a line within the limit is stored without waiting, because every scheme allows it
  const within = page.confirmEdit({ ...line, count: '3' }, NEW_LINE)
  expect([overlay.spinners.length, await within]).toEqual([0, true])
  expect(await page.confirmEdit(line, NEW_LINE)).toBe(false)

  // the response for another store is ignored, whether it comes before or after the right one
  for (const delay of [100, 1]) {
    await desk.sendCommand('on', { path: scheme, delay: 50, reply: free(true) })
    await desk.sendCommand('on', { path: scheme, delay })
    for (const merchantId of ['112', '111']) await page.apply({ header: { merchantId } })
    expect(await page.confirmEdit(line, NEW_LINE)).toBe(false)
  }
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(await page.confirmEdit(line, NEW_LINE)).toBe(false)
})

test('choosing the same store again changes nothing; without lines, the store stays if the centre changes', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header, lines: [line] })
  const pick = (row: number, id: string) =>
    Promise.all([page.selectDkRow(page.headerRows[row]!), answerDialog(SelectMerchant, { id, name: '机构' })])
  await pick(storeRow, '111')
  expect([page.tableData.length, page.form.warehouseId]).toEqual([1, '1111'])
  expect(await desk.getRequests(scheme)).toHaveLength(2)

  await page.apply({ header, lines: [] })
  const [, offered] = await pick(0, '102')
  // the store can stay, so the picker only offers the centres of this store
  expect(offered).toMatchObject({ merchantId: '111' })
  expect([page.form.merchantId, page.form.warehouseId]).toEqual(['111', '1111'])
})

test.each([
  [undefined, '普通要货', '0'],
  [0, '普通要货', 0],
  [1, '紧急要货', 1],
])('if the server sends the urgency %o, the screen shows %s, and a save sends that', async (applyType, text, sent) => {
  const voucher = { no: '', state: 'NOAUDIT', applyType }
  await desk.sendCommand('on', { path: 'vouchers/create', reply: { status: 2000, content: { voucher } } })
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  expect(page.form.applyTypeText).toBe(text)
  await page.apply({ header, lines: [{ ...line, count: '3' }] })
  await page.saveOrder(SAVE)
  expect((await desk.getRequests('vouchers/create')).at(-1)?.body.voucher.applyType).toBe(sent)
})

test('after a change of the warehouse, the stock is unknown until the product is looked up again', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/backRequireGood')
  await page.init()
  await page.apply({ header })
  await page.apply({ lines: [{ ...line, ratio: 12, stockCount: 18 }] })
  const stock = () => page.control({ item: page.tableData[0]!, type: 'edit', index: 0 }).getLineTexts()[0]?.text
  expect(stock()).toBe('1.50')
  const row = page.headerRows.find(({ field }) => field === 'warehouseName')
  await Promise.all([page.selectDkRow(row!), answerDialog(SelectWarehouse, { id: '1112', name: '货架仓' })])
  expect(stock()).toBe('--')
})

test('a code doesn’t find products that the centre no longer delivers; the lookup loads more than one match', async () => {
  const page = await openEditor<RequestEdit>('pagesDistribut/LSrequireGood')
  await page.init()
  await page.apply({ header })
  page.hasEntry = false
  const { content } = await $http.get<PagedContent<GoodsLine>>('goods/goods/selectGoods', { state: 'DISABLED' })
  await page.getScanGoods(content?.content?.[0]?.code ?? '')
  expect(overlay.toast).toContain('未查询到商品')
  const [, lookUp] = await desk.getRequests('selectGoods')
  expect(Number(lookUp?.query['page.size'])).toBeGreaterThan(1)
})

const requests = [
  ['LSrequireGood', 'SL_REQUIRE_APPLY'],
  ['backRequireGood', 'SL_REFUND_APPLY'],
] as const

test.each(requests)('%s: an approved request shows the status of its delivery', async (family, voucherType) => {
  const told = async (deliveryState: string) => {
    const voucher = { ...header, state: 'AUDIT', deliveryState }
    const { id } = await desk.sendCommand('document', {
      voucherType,
      voucher,
      details: [{ goodsItemId: '1053', count: 3 }],
    })
    const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id, show: '1' })
    await page.init()
    return page.headerRows.find(({ label }) => label === '配送状态')?.getValue?.(page)
  }
  expect(await Promise.all(['NO', 'DELIVERY', 'EXPIRE'].map(told))).toEqual(['待配送', '已配货', '已过期'])
})

test.each(requests)(
  '%s: the server calculates the amount if the quantity has changed; otherwise it stays',
  async (family, voucherType) => {
    const details = [{ goodsItemId: '1053', count: 3, price: 2, amount: 5.5 }]
    const { id } = await desk.sendCommand('document', { voucherType, voucher: header, details })
    const listed = async () => {
      const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', { voucherType })
      return Number(content?.content?.find(row => isSameId(row.id, id))?.amount)
    }
    const page = await openEditor<RequestEdit>(`pagesDistribut/${family}`, { id })
    await page.init()
    for (const [count, amount] of [
      ['3', 5.5],
      ['6', 12],
    ] as const) {
      await enterLine(page, page.tableData[0]!, { count })
      await page.saveOrder(SAVE)
      expect([page.state, await listed()]).toEqual([SAVED, amount])
    }
  },
)
