import { expect, test, vi } from 'vitest'
import type { DocumentRow } from '@/common/voucher'
import { createDocumentList } from '@/documents/list/document-list'
import AskReason from '@/forms/AskReason.vue'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { answerDialog, answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import list from '.'
import { OrderPreparation } from './order-preparation'

const desk = useStandInServer()
setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
const FOLDER = '/pages/memberMall/mallOrders'

async function openOrder(id: string, query = {}) {
  const page = new OrderPreparation(openScreen(`${FOLDER}/add`, { id, ...query }))
  await page.init()
  return page
}
const getPreparedFlags = (page: OrderPreparation) => page.lines.map(({ hasStockUp }) => hasStockUp)
const getSentBodies = async (name: string) => (await desk.getRequests(name)).map(({ body }) => body)

test('sends each prepared line immediately, and reports the order when all lines are prepared', async () => {
  const page = await openOrder('7702')
  expect([page.header.stateButton?.label, getPreparedFlags(page)]).toEqual(['正在备货', [false, undefined, false]])
  const [first, second, third] = page.lines

  const taps = [page.openOrCompleteRow(first!), page.openOrCompleteRow(second!)]
  expect(await answerQuestion(true)).toBe(`是否确定【 ${first!.name} 】备货成功?`)
  await Promise.all(taps)
  await Promise.all([page.openOrCompleteRow(second!), answerQuestion(true)])
  // The third line isn't prepared yet.
  await page.header.stateButton?.chooseTaskState()
  expect([overlay.toast, page.highlightedLine, getPreparedFlags(page)]).toEqual([
    '请将订单商品全部备货',
    2,
    [true, true, false],
  ])

  const preparedRow = page.describeRow(page.lines[0]!)
  expect(preparedRow).toMatchObject({ tint: 'complete', resetLabel: '取消备货' })
  await Promise.all([preparedRow.deleteOrReset?.(), answerQuestion(true)])
  expect(await getSentBodies('stockUpDetail')).toEqual([
    { orderId: '7702', detailId: first!.id, stockUp: 'true' },
    { orderId: '7702', detailId: second!.id, stockUp: 'true' },
    { orderId: '7702', detailId: first!.id },
  ])
  await Promise.all([page.openOrCompleteRow(page.lines[0]!), answerQuestion(true)])
  await Promise.all([page.openOrCompleteRow(third!), answerQuestion(true)])
  expect(page.header.stateButton?.label).toBe('备货完成')
  await Promise.all([
    page.header.stateButton?.chooseTaskState(),
    page.header.stateButton?.chooseTaskState(),
    answerQuestion(true),
  ])
  expect([page.header.name, page.isViewOnly, overlay.toast]).toEqual(['备货完成', true, '订单全部备货完成'])
  expect(await getSentBodies('stockCompleted')).toEqual([{ orderId: '7702', orgId: '111' }])
  // The order can't be changed any more, even if it is still in the state in which it was loaded.
  await page.openOrCompleteRow({ ...third!, hasStockUp: false })
  expect(await getSentBodies('stockUpDetail')).toHaveLength(5)
  // The button is highlighted during the work. When the work is over, there is none.
  page.form.handleState = 'PICKING'
  expect(page.header.stateButton?.isHighlighted).toBe(true)
  page.form.handleState = 'STORE_IN'
  expect(page.header.stateButton?.label).toBe('')
})

test('if several lines have the same short code, asks about one after the other; for an unknown code, shows a message', async () => {
  const page = await openOrder('7703')
  // A product number or barcode belongs to only one line. A product can have several barcodes.
  page.lines = page.lines.map((line, at) => (at === 2 ? { ...line, spuNo: 'SPU2', code: `690001,${line.code}` } : line))
  for (const code of [page.lines[2]!.no!, '690001', 'spu2']) {
    expect([page.handleCode(code), await answerQuestion(false)]).toEqual([
      true,
      '是否确定【 云杉优选苏打饼干 200g 】备货成功?',
    ])
    await vi.waitFor(() => expect(page.submitLoading).toBe(false))
  }
  const { spell = '' } = page.lines[2]!
  expect([page.handleCode('xx'), overlay.toast, page.handleCode(spell.toUpperCase())]).toEqual([
    false,
    '未查询到商品：xx',
    true,
  ])
  // The short code belongs to three sizes. The 100 g size is already prepared, so there is a message instead of a question.
  expect([await answerQuestion(false), overlay.toast, await answerQuestion(false)]).toEqual([
    '是否确定【 云杉优选苏打饼干 200g 】备货成功?',
    '【 云杉优选苏打饼干 100g 】备货完成',
    '是否确定【 云杉优选苏打饼干 400g 】备货成功?',
  ])
  // If a code is scanned while a question is open, it is handled after the answer.
  await vi.waitFor(() => expect(page.submitLoading).toBe(false))
  void page.openOrCompleteRow(page.lines[1]!)
  page.handleCode(spell)
  expect([await answerQuestion(false), await answerQuestion(false)]).toEqual([
    '是否确定【 云杉优选苏打饼干（整箱） 】备货成功?',
    '是否确定【 云杉优选苏打饼干 200g 】备货成功?',
  ])
  await answerQuestion(false)
  expect(await getSentBodies('stockUpDetail')).toEqual([])
})

test('reloads the order if the response was lost, or if the server rejects a change', async () => {
  const page = await openOrder('7702')
  const [first, second] = page.lines
  // If the request doesn't reach the server, the line doesn't look prepared.
  await desk.sendCommand('on', { path: 'stockUpDetail', refuse: true })
  await Promise.all([page.openOrCompleteRow(first!), answerQuestion(true)])
  expect(getPreparedFlags(page)).toEqual([false, undefined, false])
  await desk.sendCommand('on', { path: 'stockUpDetail', drop: true })
  await Promise.all([page.openOrCompleteRow(first!), answerQuestion(true)])
  expect(getPreparedFlags(page)).toEqual([true, undefined, false])

  // The customer cancels the order in the meantime.
  const { $http } = await import('@/common/http')
  await $http.post('wxmall/wxOrders/cancelOrder', { orderId: '7702' })
  await Promise.all([page.openOrCompleteRow(second!), answerQuestion(true)])
  expect([overlay.toast, page.isViewOnly, page.header.stateButton?.label]).toEqual(['订单已取消', true, '已取消'])
})

test.each([
  ['WAIT_PAID', false, '服务器的文字'],
  ['CANCELLED', true, '服务器的文字'],
  ['START_STOCKING', false, '正在备货'],
  ['FINISH_STOCKING', true, '备货完成'],
  ['TIMEOUT', true, '正在备货'],
])('whether an order in the state %s is read-only: %s; its label: %s', async (orderState, isReadOnly, label) => {
  const order = { orderState, orderStateText: '服务器的文字' }
  const details = [
    { id: 1, hasStockUp: 1 },
    { id: 2, hasStockUp: orderState === 'FINISH_STOCKING' ? 1 : 0 },
  ]
  await desk.sendCommand('on', { path: 'fetchOrderInfo', reply: { status: 2000, content: { order, details } } })
  const page = await openOrder('7702')
  expect([page.isViewOnly, page.header.stateButton?.label]).toEqual([isReadOnly, label])
})

test('an order whose lines are missing counts as not loaded', async () => {
  await desk.sendCommand('on', { path: 'fetchOrderInfo', reply: { status: 2000, content: { order: { id: '7702' } } } })
  expect((await openOrder('7702')).loading).toBe('failed')
})

test('an order that was completely returned can no longer be prepared', async () => {
  await desk.sendCommand('on', {
    path: 'fetchOrderInfo',
    merge: true,
    reply: { content: { order: { refundState: 'ALL' } } },
  })
  const page = await openOrder('7702')
  await page.openOrCompleteRow(page.lines[0]!)
  await page.header.stateButton?.chooseTaskState()
  expect([page.isViewOnly, page.header.stateButton]).toMatchObject([
    true,
    { label: '已退货', canChangeTaskState: false },
  ])
})

test('an order that was opened only for viewing sends nothing', async () => {
  const page = await openOrder('7702', { show: '1' })
  await page.openOrCompleteRow(page.lines[0]!)
  await page.header.stateButton?.chooseTaskState()
  expect([
    page.isViewOnly,
    page.header.stateButton?.canChangeTaskState,
    page.describeRow(page.lines[0]!).deleteOrReset,
  ]).toEqual([true, false, undefined])
  expect(
    (await desk.getRequests('')).filter(({ method, path }) => method === 'POST' && path.includes('wxOrders')),
  ).toEqual([])
})

test("an invisible character in the recipient's name doesn't reverse the phone number", async () => {
  const order = { id: '7701', no: 'HY01', userName: '周敏\u202E', userPhone: '13800007701' }
  const recipientRow = list.rows.find(({ label }) => label === '收货人')
  expect(recipientRow?.text?.(order, null)).toBe('周敏 （13800007701）')
  await desk.sendCommand('on', { path: 'fetchOrderInfo', merge: true, reply: { content: { order } } })
  expect((await openOrder('7701')).header.infos).toContainEqual({ label: '收货人', text: '周敏 (13800007701)' })
})

test("shows the buttons that the order's state and the user's permissions allow", async () => {
  const page = createDocumentList(list, openScreen(`${FOLDER}/index`))
  await vi.waitFor(() => expect(page.list.rows.length).toBeGreaterThan(0))
  const offered = (row: DocumentRow) =>
    page
      .getRowButtons(row)
      .map(({ text }) => text)
      .join(' ')
  const steps = () => page.list.rows.map(offered)
  expect(steps()).toEqual([
    '查看 开始备货 取消订单',
    '查看 继续备货 取消备货 取消订单',
    '查看 继续备货 取消备货 取消订单',
    '查看 取消备货',
    '查看',
    '查看',
    '查看 取消订单',
  ])
  const [order] = page.list.rows
  expect(offered({ ...order!, orderState: 'TIMEOUT' })).toBe('查看')
  for (const orderState of ['WAIT_PAID', 'START_STOCKING', 'FINISH_STOCKING']) {
    expect(offered({ ...order!, orderState, refundState: 'ALL' })).toBe('查看')
  }

  const press = (text: string, row = order!) =>
    page
      .getRowButtons(row)
      .find(button => button.text === text)
      ?.run(page, row)
  await Promise.all([press('开始备货'), answerQuestion(true)])
  expect(await getSentBodies('startStocking')).toEqual([{ orderId: order!.id, orgId: '111' }])
  // The order opens, so that the user can prepare it at once.
  await vi.waitFor(() => expect(screens.at(-1)).toMatchObject({ path: `${FOLDER}/add`, query: { id: order!.id } }))
  await Promise.all([press('取消备货', page.list.rows[1]), answerQuestion(true)])
  expect(await getSentBodies('cancelStocking')).toEqual([{ orderId: '7702', orgId: '111' }])

  const cancelling = press('取消订单')
  type Asked = { submitReason: (reason: string) => Promise<boolean> }
  const { submitReason } = (await waitForDialog(AskReason)).props as Asked
  await desk.sendCommand('on', { path: 'cancelOrder', refuse: true })
  expect([await submitReason('缺货'), await submitReason('缺货')]).toEqual([false, true])
  await Promise.all([cancelling, answerDialog(AskReason)])
  expect((await getSentBodies('cancelOrder'))[1]).toEqual({ orderId: order!.id, reason: '缺货' })
  expect([overlay.toast, steps()[0]]).toEqual(['取消成功', '查看'])

  // After a lost response, the cancellation isn't sent again.
  const other = page.list.rows.find(row => offered(row).includes('取消订单'))!
  const lost = press('取消订单', other)
  await desk.sendCommand('on', { path: 'cancelOrder', drop: true })
  expect(await ((await waitForDialog(AskReason)).props as Asked).submitReason('缺货')).toBe(true)
  await Promise.all([lost, answerDialog(AskReason)])

  storage.setJson('permissions', ['vipShopOrder:details'])
  expect(new Set(steps())).toEqual(new Set(['查看']))
})
