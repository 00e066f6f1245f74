import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { SAVE } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { createDocumentList } from '@/documents/list/document-list'
import AskReason from '@/forms/AskReason.vue'
import { currentScreen, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { type GoodsRow, SelectCustomer, SelectGoods } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openLinePopup,
  openScreen,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import list from '.'
import { MallOrderTask } from './mall-order'

const desk = useStandInServer()
setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
const FOLDER = '/pages/wholesaleMall/mallOrders'

async function opened(id = '8801', query = {}) {
  const page = new MallOrderTask(openScreen(`${FOLDER}/add`, { id, ...query }), list)
  await page.init()
  return page
}
const sent = async (name: string) => (await desk.getRequests(name)).map(({ body }) => body)
const bar = (page: MallOrderTask) => page.getFooterButtons().map(({ text, isDisabled }) => [text, isDisabled])
const save = (page: MallOrderTask) => Promise.all([page.saveOrder(SAVE), answerQuestion(true)])

test('the charged amount follows from quantity and price, and the discount from the charged amount', async () => {
  const page = await opened()
  const goods = { spuNo: '1', count: 3, avgPrice: 3.33, realAmount: 10, shouldAmount: 12, giftAmount: 2, price: 5 }
  const put = async (...steps: Parameters<typeof enterLine>[2][]) => {
    page.tableData = [goods]
    await enterLine(page, goods, ...steps)
    const { count, avgPrice, realAmount, giftAmount, price } = page.tableData[0]!
    return [count, avgPrice, realAmount, giftAmount, price].map(Number)
  }
  expect(await put({ avgPrice: '2.5' })).toEqual([3, 2.5, 7.5, 4.5, 5])
  expect(await put({ count: '4' }, { realAmount: '9' })).toEqual([4, 2.25, 9, 3, 5])
  expect(await put({ realAmount: '20' }, { count: '4' })).toEqual([4, 5, 20, -8, 5])
  expect(await put({ avgPrice: '1.1' })).toEqual([3, 1.1, 3.3, 8.7, 5])
  // typing the same quantity again, or only clearing it, doesn't change the amount by a cent
  expect(await put({ count: ['', '3'] })).toEqual([3, 3.33, 10, 2, 5])
  expect(await put({ count: '4' }, { count: '3' })).toEqual([3, 3.33, 10, 2, 5])
  expect(await put({ count: '' }, { realAmount: '' })).toEqual([3, 3.33, 10, 2, 5])
  expect(await put({ count: '0' }, { realAmount: '8' })).toEqual([0, 3.33, 8, 4, 5])
  // three packs of twelve pieces: a quantity of 1 means 12 pieces, and 3 means 36 again
  const packs = openLinePopup(page, { ...goods, totalCount: 36 })
  const pieces = async (count: string) => {
    await typeIntoField(packs, 'count', count)
    return packs.goodMsg.totalCount
  }
  expect([await pieces('1'), await pieces('3')]).toEqual([12, 36])
  for (const shouldAmount of [undefined, 0]) {
    const popup = openLinePopup(page, { ...goods, shouldAmount })
    await typeIntoField(popup, 'count', '5')
    expect(popup.goodMsg.giftAmount).toBe(0)
  }
})

test('a prepared line is coloured, and its quantity has no trailing zeros', async () => {
  const page = await opened()
  const { tint, values } = page.describeRow({ ...page.tableData[0], count: '3.000', hasStockUp: '1' })
  expect([tint, values[0]?.text]).toEqual(['complete', '3'])
})

test('a product can only be added once, and unsaved changes are saved before the order is reported as prepared', async () => {
  const page = await opened()
  expect(page.handleCode(page.tableData[0]!.spell!)).toBe(true)
  await answerDialog(ControlGood)
  const choosing = page.selectGoods()
  const { submitChoice, goodsUrl, searchForm } = (await waitForDialog(SelectGoods)).props as {
    submitChoice: (row: GoodsRow) => Promise<boolean>
    goodsUrl: string
    searchForm: object
  }
  const { content } = await $http.get<{ content: GoodsRow[] }>(goodsUrl, { ...searchForm, 'page.size': 5 })
  const [listed, , added] = content!.content
  expect([await submitChoice(listed!), overlay.toast, await submitChoice(added!)]).toEqual([
    false,
    '已有该商品，请重新选择！',
    true,
  ])
  ;(await waitForDialog(SelectGoods)).close({ ...added, hasStockUp: 0 })
  // if the user closes the popup, the new line stays with quantity 1
  await answerDialog(ControlGood)
  await choosing
  const price = added!.price
  expect(page.tableData[2]).toEqual({
    ...{ ...added, oldPrice: price, avgPrice: price, realAmount: price, count: 1 },
    ...{ hasUpdate: true, hasRefund: false, hasStockUp: true },
  })
  expect(bar(page)).toEqual([['保存', false]])

  await desk.sendCommand('on', { path: 'stockCompleted', delay: 300 })
  const [ready] = [page.header.stateButton?.chooseTaskState(), page.header.stateButton?.chooseTaskState()]
  await answerQuestion(true)
  await vi.waitFor(async () => expect(await sent('stockCompleted')).toHaveLength(1))
  // reloading the order fails
  await desk.sendCommand('on', { path: 'fetchOrderInfo', refuse: true })
  await ready
  expect((await sent('8801/update')).map(({ order, details }) => [order.id, details.length])).toEqual([['8801', 3]])
  expect(await sent('stockCompleted')).toEqual([{ orderId: '8801', orgId: '111' }])
  expect([page.header.stateButton?.label, page.header.stateButton?.canChangeTaskState, page.hasUnsavedChanges]).toEqual(
    ['备货完成', false, false],
  )
  expect([page.loading, page.tableData.length, overlay.toast]).toEqual(['done', 3, '订单全部备货完成'])
})

test('the last line can’t be deleted, and changes stay on the screen if the order was cancelled in the meantime', async () => {
  const page = await opened('8802')
  await page.header.stateButton?.chooseTaskState()
  expect([overlay.toast, page.highlightedLine]).toEqual(['请将订单商品全部备货', 0])
  await page.describeRow(page.tableData[0]!).deleteOrReset?.()
  await page.describeRow(page.tableData[0]!).deleteOrReset?.()
  expect([page.tableData.length, overlay.toast]).toEqual([1, 'SPU不能为空!'])

  // a line counts as prepared if the server doesn't say otherwise
  page.tableData = page.tableData.map(line => ({ ...line, hasStockUp: undefined }))
  await Promise.all([page.header.stateButton?.chooseTaskState(), answerQuestion(false)])

  await desk.sendCommand('on', {
    method: 'POST',
    path: '8802/update',
    reply: { status: 5000, success: false, message: '订单已取消' },
  })
  await save(page)
  expect([overlay.toast, page.hasUnsavedChanges, page.tableData.length]).toEqual(['订单已取消', true, 1])
  // an order with unsaved changes isn't reported as prepared
  await desk.sendCommand('on', { method: 'POST', path: '8802/update', reply: { status: 5000, message: '系统繁忙' } })
  await Promise.all([page.header.stateButton?.chooseTaskState(), answerQuestion(true)])
  expect([overlay.toast, await sent('stockCompleted')]).toEqual(['系统繁忙', []])
  // if the response is lost, the user can save again after a question, because a save replaces the whole order
  await desk.sendCommand('on', { method: 'POST', path: '8802/update', drop: true })
  await save(page)
  expect(page.hasUnsavedChanges).toBe(true)
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true).then(() => answerQuestion(true))])
  expect([overlay.toast, page.hasUnsavedChanges, bar(page)]).toEqual(['保存成功', false, [['保存', true]]])

  // if the changes have become read-only, the order can't be reported as prepared, because that would save them
  await enterLine(page, page.tableData[0]!, { count: '2' })
  await desk.sendCommand('on', {
    path: 'fetchOrderInfo',
    reply: { status: 5000, success: false, message: '订单不存在' },
  })
  const [told] = await Promise.all([answerQuestion(true), page.saveOrder(SAVE)])
  expect([told, page.header.stateButton?.canChangeTaskState]).toEqual(['单据无法打开，未保存的内容仅供查看', false])
})

test('a colleague’s changes are only overwritten after a question, also when the order is reported as prepared', async () => {
  const [page, other] = [await opened(), await opened()]
  await enterLine(other, other.tableData[0]!, { count: '7', realAmount: '30' })
  await save(other)
  // typed numbers are sent as numbers
  expect((await sent('8801/update')).at(-1).details[0]).toMatchObject({ count: 7, realAmount: 30 })
  await enterLine(page, page.tableData[1]!, { count: '2' })
  const changed = '单据在上次保存后有变动，是否以未保存的内容继续?'
  const saves = async () => (await desk.getRequests('8801/update')).filter(({ method }) => method === 'POST').length
  expect(await Promise.all([answerQuestion(false), page.saveOrder(SAVE)])).toEqual([changed, undefined])
  expect([page.hasUnsavedChanges, await saves()]).toEqual([true, 1])
  const completed = page.header.stateButton?.chooseTaskState()
  await answerQuestion(true)
  expect(await answerQuestion(true)).toBe(changed)
  await completed
  expect([page.hasUnsavedChanges, await saves()]).toEqual([false, 2])
  // the user has reported the order as prepared, so the new state doesn't count as a colleague's change
  await enterLine(page, page.tableData[1]!, { count: '3' })
  await save(page)
  expect(page.hasUnsavedChanges).toBe(false)
})

test('an order can only be returned once and as a whole, also if the response is lost', async () => {
  const page = await opened('8801', { return: '1' })
  expect([page.isViewOnly, page.describeRow(page.tableData[0]!).deleteOrReset, bar(page)]).toEqual([
    true,
    undefined,
    [['整单退货', false]],
  ])
  const returning = page.getFooterButtons()[0]!.run()
  const { submitReason } = (await waitForDialog(AskReason)).props as {
    submitReason: (reason: string) => Promise<boolean>
  }
  await desk.sendCommand('on', { path: 'refundGoodsOrder', refuse: true })
  expect(await submitReason('破损')).toBe(false)
  await desk.sendCommand('on', { path: 'refundGoodsOrder', drop: true })
  expect(await submitReason('破损')).toBe(true)
  await Promise.all([returning, answerDialog(AskReason)])
  expect((await sent('refundGoodsOrder'))[1]).toEqual({ orderId: '8801', reason: '破损', hasAllRefund: true })
  expect(bar(page)).toEqual([['整单退货', true]])
  const other = await opened('8802', { return: '1' })
  const returningOther = other.getFooterButtons()[0]!.run()
  expect(await ((await waitForDialog(AskReason)).props as { submitReason: typeof submitReason }).submitReason('')).toBe(
    true,
  )
  await Promise.all([returningOther, answerDialog(AskReason)])
  expect([overlay.toast, bar(other)]).toEqual(['退货成功！', [['整单退货', true]]])
  // a returned order can't be reported as prepared, and no sale can be created from it
  const viewed = await opened('8801', { show: '1' })
  expect([viewed.header.stateButton?.label, viewed.getMenuEntries(), (await opened()).isViewOnly]).toEqual([
    '已退货',
    [],
    true,
  ])
})

test('a viewed order is read-only, and has a menu unless it was cancelled or already has a sale', async () => {
  const menu = (await opened('8801', { show: '1' })).getMenuEntries()
  const addresses: unknown[] = []
  for (const entry of menu) {
    await entry.run()
    const { path, query } = currentScreen()!
    addresses.push([path.slice(FOLDER.length), query])
  }
  expect(addresses).toEqual([
    ['/add', { id: '8801' }],
    ['/add', { id: '8801', return: '1' }],
    ['/salesOrder/add', { id: '8801' }],
  ])
  const texts = async (id: string) => (await opened(id, { show: '1' })).getMenuEntries().map(({ text }) => text)
  expect(await Promise.all(['8801', '8804', '8805'].map(texts))).toEqual([['处理', '退货', '生成销售单'], [], []])
  expect((await opened('8805', { show: '1' })).stateLabel.text).toBe('已生成销售单')
  const page = await opened('8801', { show: '1' })
  await page.openOrCompleteRow(page.tableData[0]!)
  await page.header.stateButton?.chooseTaskState()
  await page.deleteOne(page.tableData[0]!)
  expect([
    page.isViewOnly,
    page.getFooterButtons(),
    page.tableData.length,
    page.header.stateButton?.canChangeTaskState,
  ]).toEqual([true, [], 2, false])
  expect((await desk.getRequests('wxOrders')).every(({ method }) => method === 'GET')).toBe(true)

  // the order is reloaded when the user comes back from another screen
  await $http.post('wxmall/wxOrders/cancelOrder', { orderId: '8801' })
  for (const tell of currentScreen()!.onShow) tell()
  await vi.waitFor(() =>
    expect([page.loading, page.getMenuEntries(), page.stateLabel.text]).toEqual(['done', [], '已取消']),
  )
})

test('the list can be searched by number, store, payment, delivery and state', async () => {
  const page = createDocumentList(list, openScreen(`${FOLDER}/index`))
  await vi.waitFor(() => expect(page.list.rows.length).toBe(6))
  const found = async (values: Record<string, string>, choices: Record<string, string> = {}) => {
    page.form.values = values
    for (const [placeholder, key] of Object.entries(choices)) {
      const field = page.form.fields.find(other => other.placeholder === placeholder)!
      await Promise.all([page.form.chooseFieldValue(field), answerDialog(SelectCustomer, { key, text: key })])
    }
    page.form.applySearchValues()
    await page.search()
    return page.list.rows.map(({ id }) => id)
  }
  expect(await found({ orderNo: '000002' })).toEqual(['8802'])
  expect(await found({}, { 请选择支付状态: 'WEIFUKUAN' })).toEqual(['8803'])
  expect(await found({}, { 请选择配送方式: 'SELF', 请选择单据状态: 'CANCELLED' })).toEqual(['8804'])
  expect(await found({ orgId: '112' })).toEqual([])
})
