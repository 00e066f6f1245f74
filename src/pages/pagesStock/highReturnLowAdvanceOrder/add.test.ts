import { describe, expect, test } from 'vitest'
import { APPROVE, type GoodsLine, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  type TypedValues,
  useStandInServer,
} from '@/testing/desk'
import type HighReturnLowAdvanceOrder from './add'

const desk = useStandInServer()

const header = { title: '厂家调价', merchantId: '111', warehouseId: '1111', supplierId: '2003', purchaseId: '3001' }
const biscuits: GoodsLine = {
  goodsId: '1003',
  goodsItemId: '1043',
  no: '100003',
  name: '饼干',
  ratio: 12,
  supplierIds: '2003',
}
const three = { ...biscuits, count: 3, outPrice: 2.5, outAmount: 7.5, inPrice: 2, inAmount: 6 }

async function createFilledDocument(lines: readonly GoodsLine[] = []) {
  const page = await openEditor<HighReturnLowAdvanceOrder>('pagesStock/highReturnLowAdvanceOrder')
  await page.init()
  await page.apply({ header, lines })
  return page
}

describe('one quantity with two prices', () => {
  test.each<{ what: string; line?: GoodsLine; typed: TypedValues; expectedLine: GoodsLine }>([
    {
      what: 'the quantity changes both amounts',
      typed: { count: '4' },
      expectedLine: { totalCount: '48.0000', outAmount: '10.00', inAmount: '8.00' },
    },
    {
      what: 'a typed price only changes the amount of its side',
      line: { ...three, outAmount: 7.51 },
      typed: { inPrice: '1.005' },
      expectedLine: { outPrice: 2.5, outAmount: 7.51, inAmount: '3.02' },
    },
    {
      what: 'a typed amount only changes the price of its side',
      typed: { outAmount: '10' },
      expectedLine: { outPrice: '3.3333', outAmount: '10', inPrice: 2, inAmount: 6 },
    },
    {
      what: 'the cost of the batch stays',
      line: { ...three, price: 1.8, amount: 7.5 },
      typed: { count: '4' },
      expectedLine: { price: 1.8 },
    },
    {
      what: 'a price with more than two decimals stays',
      line: { ...three, outPrice: 1.2345, outAmount: 3.7 },
      typed: { outAmount: [] },
      expectedLine: { outPrice: 1.2345, outAmount: 3.7 },
    },
    {
      what: 'missing amounts are calculated',
      line: { ...biscuits, count: 3, outPrice: 2.5, inPrice: 2 },
      typed: {},
      expectedLine: { outAmount: '7.50', inAmount: '6.00' },
    },
    {
      what: 'the old price returns if the field is left empty',
      typed: { outPrice: '' },
      expectedLine: { outPrice: 2.5, outAmount: 7.5 },
    },
    {
      what: 'a price of 0 stays',
      line: { ...three, inPrice: 0, inAmount: 0 },
      typed: { count: '2' },
      expectedLine: { inPrice: 0, inAmount: '0.00' },
    },
  ])('$what', async ({ line = three, typed, expectedLine }) => {
    const page = await createFilledDocument([line])
    await enterLine(page, line, typed)
    expect(page.tableData).toMatchObject([expectedLine])
  })

  test('a typed amount stays if a price of the other side is typed', async () => {
    const { line } = await enterLine(await createFilledDocument([three]), three, { inAmount: '9', outPrice: '4' })
    expect(line).toMatchObject({ outAmount: '12.00', inPrice: '3.0000', inAmount: '9' })
  })

  test.each<[GoodsLine, string, unknown]>([
    [{ activityPrice: -1, cost: 4.2, purchasePrice: 5 }, 'STOCK_COST', 4.2],
    [{ activityPrice: 3.5, cost: 4.2, purchasePrice: 5 }, 'STOCK_COST', 3.5],
    [{ activityPrice: -1, purchasePrice: 5 }, 'NEW_PURCHASE_PRICE', 5],
  ])('with the prices %o and the price basis "%s", both sides start at %s', async (prices, supPriceSetting, price) => {
    const page = await createFilledDocument()
    await page.apply({ settings: { supPriceSetting } })
    const { goodMsg } = openLinePopup(page, { ...biscuits, ...prices, salePrice: 8 })
    expect(goodMsg).toMatchObject({ outPrice: price, inPrice: price, salePrice2: 8 })
  })
})

test('3 pieces at 2.50 and 2.00 cost 7.50 and 6.00 on the screen, in the save and after it', async () => {
  // the supplier's open orders don't matter here
  const page = await createFilledDocument([
    { ...three, noArrival: 1 },
    { ...biscuits, count: 0 },
  ])
  const totals = ['3.000', '7.50', '6.00']
  expect(page.totals.map(total => total.text)).toEqual(totals)
  const saved = page.saveOrder(SAVE)
  expect((await answerDialog(GoodsNoCount, true)).title).toBe('退货')
  await saved
  const { body } = (await desk.getRequests('vouchers/create')).find(request => request.method === 'POST') ?? {}
  expect(body.details).toMatchObject([{ count: 3, outAmount: 7.5, inAmount: 6 }])
  expect(body.voucher).toMatchObject({ platform: 'XCX', state: 'NOAUDIT', batchOut: 'CK' })
  expect([page.state, ...page.totals.map(total => total.text)]).toEqual([SAVED, ...totals])
})

test('all products of the supplier are loaded without prices; a line gets its prices when it is opened', async () => {
  const page = await createFilledDocument()
  await page.addTestData()
  expect(page.tableData.length).toBeGreaterThan(10)
  const item = page.tableData[0] ?? {}
  expect([item.count, page.getColumnTexts(item), page.getExtraColumnTexts(item)]).toEqual([
    0,
    { left: '0.000', middle: '0.0000', right: '0.0000' },
    [{ middle: '0.00', right: '0.00' }],
  ])
  await enterLine(page, item, { count: '2' })
  expect(Number(page.tableData[0]?.outPrice)).toBeGreaterThan(0)
  expect(Number(page.tableData[0]?.outAmount)).toBeCloseTo(2 * Number(page.tableData[0]?.outPrice), 2)
})

test('a price of 0 in the catalogue counts as missing', async () => {
  const goods = { ...biscuits, purchasePrice: 5, outPrice: 0, inPrice: '0.0000' }
  const page = await createFilledDocument()
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content: [goods] } } })
  await page.addTestData()
  await enterLine(page, page.tableData[0]!, { count: '2' })
  expect(page.tableData).toMatchObject([{ outPrice: 5, outAmount: '10.00', inPrice: 5, inAmount: '10.00' }])
})

test('after a server task has approved the document, the user can make its prices the default ones', async () => {
  const page = await createFilledDocument([three])
  // after a save, the prices aren't final yet
  await desk.sendCommand('task', { on: 'save', polls: 0 })
  await page.saveOrder(SAVE)
  expect([page.state, dialogs]).toEqual([SAVED, []])
  await desk.sendCommand('task', { on: 'audit', polls: 0 })
  const audited = page.saveOrder(APPROVE)
  await answerQuestion(true)
  await audited
  expect(await answerQuestion(true)).toBe('是否将本次明细中的商品采购进价调整为默认进货价')
  await expect.poll(() => overlay.toast).toContain('默认进货价')
  expect(page.state).toBe(READ_ONLY)
})
