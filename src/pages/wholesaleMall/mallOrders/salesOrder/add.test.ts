import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import { EDITING, type GoodsLine, READ_ONLY, SAVE } from '@/common/voucher'
import { fetchMallOrder } from '@/pages/memberMall/mall-order'
import { screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openScreen,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import type MallSale from './add'

const desk = useStandInServer()
const LIST = '/pages/wholesaleMall/mallOrders/index'

/** Opens the screen that creates the sale of an order, with the order's list and its own screen below. */
async function opened(id = '8801') {
  openScreen(LIST)
  openScreen('/pages/wholesaleMall/mallOrders/add', { id })
  const page = await openEditor<MallSale>('wholesaleMall/mallOrders/salesOrder', { id })
  await page.init()
  return page
}
const chosen = {
  warehouseId: '1111',
  purchaseId: '3001',
  purchaseName: '陈文静',
  salesmanId: '3301',
  salesmanName: '周建国',
  remark: '急',
}
const sent = async () => (await desk.getRequests('saveWholesaleVoucher')).map(({ body }) => body)

test('only one sale can be created from a mall order, and the order’s screens close after that', async () => {
  const page = await opened()
  // the user can be at the lines although the header isn't complete, for example after a draft has been restored
  await page.saveOrder(SAVE)
  expect([overlay.toast, await sent()]).toEqual(['请选择仓库', []])
  await page.apply({ header: chosen })
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '请选择送货人'])
  await page.apply({ header: { deliverName: '小李' } })
  await page.goAdd()
  expect(page.getFooterButtons().map(({ text, isDisabled }) => [text, isDisabled])).toEqual([
    ['返回', undefined],
    ['保存', false],
  ])
  await Promise.all([page.saveOrder(SAVE), page.saveOrder(SAVE)])
  expect(await sent()).toEqual([{ orderId: '8801', ...chosen, deliverName: '小李' }])
  expect(overlay.toast).toMatch(/^销售单号：PFX\d+生成成功$/)
  expect(screens.map(({ path }) => path)).toEqual([LIST])

  const again = await opened()
  expect([again.state, again.getFooterButtons().map(({ text }) => text)]).toEqual([READ_ONLY, ['返回']])
})

test('after a lost response, the app checks for an existing sale before it sends another one', async () => {
  const page = await opened('8802')
  await page.apply({ header: chosen })
  await page.goAdd()
  await desk.sendCommand('on', { path: 'saveWholesaleVoucher', reply: {} })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('未收到保存结果')
  const [question] = await Promise.all([
    answerQuestion(true),
    desk.sendCommand('on', { path: 'saveWholesale', drop: true }),
    page.saveOrder(SAVE),
  ])
  expect(question).toContain('未收到保存结果')
  expect([page.state, page.form.purchaseName]).toEqual([EDITING, '陈文静'])
  await page.saveOrder(SAVE)
  expect([page.state, (await sent()).length]).toEqual([READ_ONLY, 2])
  expect(overlay.toast).toMatch(/生成成功$/)
})

test.each([
  ['单据已取消，未保存的内容仅供查看', 'cancelOrder', chosen],
  // undefined: the user hasn't entered anything, because the order already contains all values that the sale needs
  ['单据在上次保存后有变动', 'cancelOrder', undefined],
  ['单据已退货，未保存的内容仅供查看', 'refundGoodsOrder', chosen],
  ['单据在上次保存后有变动', 'refundGoodsOrder', undefined],
  ['单据已审核，未保存的内容仅供查看', 'saveWholesaleVoucher', chosen],
  ['单据在上次保存后有变动', 'saveWholesaleVoucher', undefined],
])('%s: no sale is created if a colleague has sent %s for the order', async (told, ended, header) => {
  await desk.sendCommand('on', { path: 'fetchOrderInfo', reply: { content: { order: chosen } }, merge: true, times: 9 })
  const page = await opened('8802')
  if (header) await page.apply({ header })
  const address = ended === 'cancelOrder' ? 'wxmall' : 'wsmall'
  await $http.postJSON(`${address}/wxOrders/${ended}`, { orderId: '8802', warehouseId: '1111', hasAllRefund: true })
  const before = (await sent()).length
  expect((await Promise.all([answerQuestion(true), page.saveOrder(SAVE)]))[0]).toBe(told)
  expect([page.state, (await sent()).length]).toEqual([READ_ONLY, before])
})

test('if a colleague has changed the order, its new lines are shown before the sale is created, and the header stays', async () => {
  const correct = async (count: number) => {
    const { content } = await fetchMallOrder('8802')
    const details = content!.details!.map(line => ({ ...line, count }))
    await $http.postJSON('wsmall/wxOrders/8802/update', { order: content!.order, details })
  }
  const shows = async (page: MallSale) => {
    const [told] = await Promise.all([answerQuestion(true), page.saveOrder(SAVE)])
    return [told, page.tableData[0]!.count, page.form.remark, page.getFooterButtons()[1]!.isDisabled]
  }
  // the order already contains all values that the sale needs
  const order = { ...chosen, remark: '电联' }
  await desk.sendCommand('on', { path: 'fetchOrderInfo', reply: { content: { order } }, merge: true, times: 99 })
  const page = await opened('8802')
  await correct(7)
  expect(await shows(page)).toEqual(['单据在上次保存后有变动', 7, '电联', false])
  await page.apply({ header: { remark: '急' } })
  const kept = [{ ...page.form }, page.tableData] as const
  await correct(8)
  expect(await shows(page)).toEqual(['单据在上次保存后有变动', 8, '急', false])
  expect(await sent()).toEqual([])

  const again = await opened('8802')
  again.restoreDraft(...kept, false)
  expect([again.tableData[0]!.count, again.form.remark]).toEqual([8, '急'])
  // once the user has seen the change, the sale can be created
  await correct(9)
  expect(await shows(again)).toEqual(['单据在上次保存后有变动', 9, '急', false])
  await again.saveOrder(SAVE)
  expect(await sent()).toMatchObject([{ remark: '急' }])
})

test('the sale shows the charged price and amount of each line, not the original price', async () => {
  const { content } = await fetchMallOrder('8801')
  // the second line is free, and only has the name and number that all sizes of the product share
  const charges = [
    { avgPrice: 2.5, realAmount: 9.99 },
    { price: 5, avgPrice: 0, realAmount: 0, name: '', no: '', spuName: '饼干', spuNo: '7' },
  ]
  const details = content!.details!.map((line, index) => ({ ...line, count: 4, ...charges[index] }))
  await $http.postJSON('wsmall/wxOrders/8801/update', { order: content!.order, details })
  const page = await opened()
  expect(page.tableData.map(line => page.getColumnTexts(line))).toEqual([
    { left: '4.0000', middle: '2.5000', right: '9.99' },
    { left: '4.0000', middle: '0.0000', right: '0.00' },
  ])
  expect(page.totals.map(({ text }) => text)).toEqual(['8.0000', '9.99'])
  // a new sale isn't approved yet
  expect(page.stateLabel.text).toBe('')
  expect(page.tableData[1]).toMatchObject({ name: '饼干', no: '7' })

  // the ordered lines don't depend on the warehouse
  const warehouseRow = page.headerRows.find(({ label }) => label === '出货仓库')!
  await Promise.all([page.selectDkRow(warehouseRow), answerDialog(SelectWarehouse, { id: '1112', name: '货架仓' })])
  expect([page.form.warehouseId, page.tableData.length]).toEqual(['1112', 2])
})

test('an order without a customer can’t be sold, and the ordered lines are read-only', async () => {
  const page = await opened('8803')
  await page.apply({ header: chosen })
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '请选择大客户'])
  const [line] = page.tableData
  await page.operateGoods({ item: line!, type: 'edit', index: 0 })
  expect([page.canDeleteLine({}), page.tableData[0]]).toEqual([false, line])
})

test('calculated values of a line have two decimals', async () => {
  const page = await opened()
  const goods: GoodsLine = { no: '1', referPrice: 10, discount: 100, price: 10, count: 3, ratio: 12, giftCount: 0 }
  page.tableData = [goods]
  await enterLine(page, goods, { discount: '95', giftCount: '1' })
  expect(page.tableData[0]).toMatchObject({ price: 9.5, amount: 28.5, stockCount: 48 })
  const popup = page.control({ item: { ...goods, price: 3, count: 0 }, type: 'edit', index: 0 })
  await typeIntoField(popup, 'amount', '20')
  expect(popup.goodMsg.count).toBe(6.67)
  await typeIntoField(popup, 'count', '0', 'enter')
  expect(overlay.toast).toBe('批发数量需要大于0！')
})
