import { expect, test, vi } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import { APPROVE, EDITING, type GoodsLine, READ_ONLY, SAVE, SAVED, type TaskProgress } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectClientele, SelectMerchant } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  openScreen,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import settlements from '.'
import type CustomerSettlement from './add'
import { getUnpaidAmountAfterSettlement } from './controlGood'

const desk = useStandInServer()

async function opened(query?: Record<string, string>) {
  const page = await openEditor<CustomerSettlement>('wholeaseManagement/clienteleSettle', query)
  await page.init()
  return page
}

const customer = { customerId: '5005', customerName: '和平街食堂' }
/** Creates an approved sale or return with this amount for the customer, and returns its id. */
async function createSoldDocument(
  amount: number,
  more: object = {},
  voucherType = 'SL_WHOLESALE_SALE',
): Promise<string> {
  const details = [{ goodsItemId: '1041', count: 1, price: amount, amount }]
  const voucher = { merchantId: '111', ...customer, state: 'AUDIT', ...more }
  return (await desk.sendCommand('document', { voucherType, voucher, details })).id
}

/** Opens a new settlement for the customer, and goes on to its lines. */
async function openNewSettlement() {
  const page = await opened()
  await page.apply({ header: { merchantId: '111', ...customer, payNo: '01', payName: '现金' } })
  await page.goAdd()
  return page
}
const lineOf = (page: CustomerSettlement, id: string) => page.tableData.find(line => line.originOrderId === id)!
const sent = async (path: string) =>
  (await desk.getRequests(path)).filter(({ method }) => method === 'POST').map(({ body }) => body)

test('the open documents of a customer can be settled, saved and approved', async () => {
  const id = await createSoldDocument(100, { paidAmount: 30, grantedAmount: 5 })
  const page = await openNewSettlement()
  const line = lineOf(page, id)
  expect([page.hasEntry, line.currentAmount, getUnpaidAmountAfterSettlement(line)]).toEqual([false, 65, 0])

  await enterLine(page, line, { currentAmount: '61', currentGiftAmount: '5' })
  expect([overlay.toast, lineOf(page, id).currentAmount]).toEqual(['本次未付金额不能小于0', 65])
  await enterLine(page, line, { currentAmount: '1.23456' })
  expect(overlay.toast).toBe('请输入正确的结算金额,最多4位小数')
  await enterLine(page, line, { currentAmount: '1', currentGiftAmount: '1.23456' })
  expect(overlay.toast).toBe('请输入正确的优惠金额,最多4位小数')
  expect([page.getProductDetails(line)[0], page.getLineColourClass(line)]).toEqual(['销售单', ''])
  await enterLine(page, line, { currentAmount: '60', currentGiftAmount: '5' })

  // going back to the header keeps the typed amounts
  await page.goBack()
  await page.goAdd()
  expect(lineOf(page, id).currentAmount).toBe('60')
  await page.saveOrder(SAVE)
  expect([page.state, page.form.state, overlay.toast]).toEqual([SAVED, 'NOAUDIT', '保存成功'])
  await page.saveOrder(APPROVE)
  expect([page.state, page.form.state]).toEqual([READ_ONLY, 'AUDIT'])

  const [first] = await sent('settleOrders/create')
  expect(first).toMatchObject({ ...customer, payNo: '01', state: 'NORMAL' })
  expect(first.details).toContainEqual({ originOrderId: id, currentAmount: '60', currentGiftAmount: '5', remark: '' })
  expect((await sent(`settleOrders/${page.selectId}/update`)).map(({ state }) => state)).toEqual(['CHECKED'])
  const next = await openNewSettlement()
  expect(lineOf(next, id)).toBeUndefined()
})

test('amounts for a return are typed without a sign, and get the sign of its total', async () => {
  const ids = [
    await createSoldDocument(50, {}, 'SL_WHOLESALE_REFUND'),
    await createSoldDocument(50, {}, 'SL_WHOLESALE_REFUND'),
  ]
  ids.push(await createSoldDocument(50, {}, 'SL_WHOLESALE_REFUND'))
  const page = await openNewSettlement()
  const settled: unknown[] = []
  for (const line of ids.map(id => lineOf(page, id))) {
    await enterLine(page, line, { currentAmount: '51' })
    expect(overlay.toast).toBe('本次未付金额不能小于0')
    await enterLine(page, line, { currentAmount: '20', currentGiftAmount: '5' })
    const settledLine = lineOf(page, String(line.originOrderId))
    const { totalAmount, currentAmount, currentGiftAmount } = settledLine
    settled.push([totalAmount, currentAmount, currentGiftAmount, getUnpaidAmountAfterSettlement(settledLine)])
    expect([page.getProductDetails(line)[0], page.getLineColourClass(line)]).toEqual(['退货单', 'refund'])
  }
  expect(settled).toContainEqual([-50, '-20', '-5', -25])
  expect(settled).toContainEqual([50, '20', '5', 25])
})

test('other dates start a new search and keep typed amounts; another customer clears the lines', async () => {
  const id = await createSoldDocument(100)
  const page = await openNewSettlement()
  await enterLine(page, lineOf(page, id), { currentAmount: '40', currentGiftAmount: '5' })
  await page.goBack()
  const start = new DateHelper().subtract(30, 'day').format()
  expect([page.form.startTime, page.form.endTime]).toEqual([start, getToday()])
  await page.apply({ header: { startTime: '2020-01-01', purchaseId: '3001', purchaseName: '陈文静' } })
  await page.goAdd()
  expect(lineOf(page, id)).toMatchObject({ currentAmount: '40', currentGiftAmount: '5' })
  const [asked] = (await desk.getRequests('queryNoSettleOrders')).slice(-1)
  expect(asked?.query).toEqual({ merchantId: '111', customerId: '5005', startTime: '2020-01-01', endTime: getToday() })

  await page.goBack()
  const choose = (yes: boolean) =>
    Promise.all([
      page.selectDkRow(page.headerRows[1]!),
      answerDialog(SelectClientele, { id: '0', name: '新客户' }),
      answerQuestion(yes),
    ])
  await choose(false)
  expect(page.form.customerId).toBe('5005')
  // choosing the same customer again changes nothing, even if the id is a number this time
  await Promise.all([
    page.selectDkRow(page.headerRows[1]!),
    answerDialog(SelectClientele, { id: 5005, name: '和平街食堂' }),
  ])
  expect(lineOf(page, id).currentAmount).toBe('40')
  await choose(true)
  await page.goAdd()
  expect([page.hasEntry, page.tableData, overlay.toast]).toEqual([true, [], '当前时间未查询到单据'])

  const organisation = page.selectDkRow(page.headerRows[0]!)
  await Promise.all([organisation, answerDialog(SelectMerchant, { id: '112', name: '解放路店' }), answerQuestion(true)])
  const { merchantId, customerId, customerName, purchaseId, purchaseName } = page.form
  expect([merchantId, customerId, customerName, purchaseId, purchaseName]).toEqual(['112', '', '', '', ''])
})

test('an approved settlement can’t be edited or deleted', () => {
  const page = new DocumentListMixin(openScreen('/pages/wholeaseManagement/clienteleSettle/index'), settlements)
  const buttons = (key: string) =>
    page.getRowButtons({ id: '1', no: 'PX1', state: { key, text: '' } }).map(({ text }) => text)
  expect([buttons('NORMAL'), buttons('CHECKED')]).toEqual([['查看', '编辑', '删除'], ['查看']])
})

/** Saves or approves a settlement as a colleague, and returns its id. */
async function settleAsColleague(amounts: Record<string, number>, state = 'CHECKED') {
  const details = Object.entries(amounts).map(([originOrderId, currentAmount]) => ({ originOrderId, currentAmount }))
  const body = { merchantId: '111', ...customer, payNo: '01', state, details }
  const { content: taskId } = await $http.postJSON('ls/wholesale/settleOrders/create', body)
  const { content } = await $http.get<TaskProgress>('system/redisTask/fetchTaskProcess', { taskId })
  return String(content!.order!.id)
}

test('after a rejected approval, the lines show what a colleague has settled', async () => {
  const id = await createSoldDocument(100)
  const mine = await openNewSettlement()
  await enterLine(mine, lineOf(mine, id), { currentAmount: '80' })
  await mine.saveOrder(SAVE)
  await settleAsColleague({ [id]: 30 })
  await mine.saveOrder(APPROVE)
  expect([mine.state, lineOf(mine, id).paidAmount, lineOf(mine, id).currentAmount]).toEqual([SAVED, 30, '80'])
  await mine.saveOrder(SAVE)
  expect([mine.hasEntry, overlay.toast]).toEqual([false, '本次未付金额不能小于0'])
})

test('documents that a colleague has settled are removed with a message; the others can still be settled', async () => {
  const [gone, stays] = [await createSoldDocument(100), await createSoldDocument(50)]
  const page = await openNewSettlement()
  await enterLine(page, lineOf(page, stays), { currentAmount: '40' })
  const { name } = lineOf(page, gone)
  await settleAsColleague({ [gone]: 100 })
  const rejection = { status: 5000, success: false, message: '未付金额不足' }
  const refused = async () => {
    await desk.sendCommand('on', { path: 'settleOrders/create', reply: rejection })
    await page.saveOrder(SAVE)
  }
  // if the new search fails, the line stays
  await desk.sendCommand('on', { path: 'queryNoSettleOrders', reply: rejection })
  await refused()
  expect(lineOf(page, gone).currentAmount).toBe(100)

  const [told] = await Promise.all([answerQuestion(true), refused()])
  expect(told).toBe(`${name}已不在待结算单据中，已从明细中移除`)
  expect([lineOf(page, gone), lineOf(page, stays).currentAmount]).toEqual([undefined, '40'])

  // the lines of a reopened settlement show that one of them is fully paid, so it is removed before anything is sent to the server
  const id = await settleAsColleague({ [stays]: 50, [await createSoldDocument(20)]: 20 }, 'NORMAL')
  await settleAsColleague({ [stays]: 50 })
  const saved = await opened({ id })
  const [toldAgain] = await Promise.all([answerQuestion(true), saved.saveOrder(SAVE)])
  await saved.saveOrder(SAVE)
  expect([toldAgain, saved.state, lineOf(saved, stays)]).toEqual([
    expect.stringContaining('从明细中移除'),
    SAVED,
    undefined,
  ])

  // the same happens after a rejected approval
  const [rest] = saved.tableData
  await settleAsColleague({ [String(rest!.originOrderId)]: 20 })
  const [toldAtLast] = await Promise.all([answerQuestion(true), saved.saveOrder(APPROVE)])
  expect([toldAtLast, saved.tableData]).toEqual([expect.stringContaining(rest!.name!), []])
})

test('a colleague’s changes are shown before the approval, and also after the server has rejected an approval', async () => {
  const sale = await createSoldDocument(50)
  const id = await settleAsColleague({ [sale]: 50 }, 'NORMAL')
  const page = await opened({ id })
  await page.saveOrder(SAVE)
  const changes = async (currentAmount: string) => {
    const other = await opened({ id })
    await enterLine(other, lineOf(other, sale), { currentAmount })
    await other.saveOrder(SAVE)
  }
  const approves = async () => {
    const [told] = await Promise.all([answerQuestion(true), page.saveOrder(APPROVE), page.saveOrder(APPROVE)])
    return [told, Number(lineOf(page, sale).currentAmount), page.state]
  }
  await changes('40')
  expect(await approves()).toEqual(['单据在上次保存后有变动', 40, '2'])

  const late = { method: 'POST', path: `${id}/update`, delay: 1500, reply: { status: 5000, message: '系统繁忙' } }
  await desk.sendCommand('on', late)
  const approved = approves()
  await vi.waitUntil(async () => (await sent(`${id}/update`)).at(-1)?.state === 'CHECKED')
  await changes('30')
  expect([await approved, overlay.toast]).toEqual([['单据在上次保存后有变动', 30, '2'], '系统繁忙'])
  await page.saveOrder(APPROVE)
  expect([page.state, dialogs.length]).toEqual([READ_ONLY, 0])
})

test('if a colleague has approved the settlement in the meantime, the typed amounts stay visible', async () => {
  const mine = await createSoldDocument(50)
  const id = await settleAsColleague({ [mine]: 50 }, 'NORMAL')
  const [page, other] = [await opened({ id }), await opened({ id })]
  await other.saveOrder(SAVE)
  await other.saveOrder(APPROVE)
  await enterLine(page, lineOf(page, mine), { currentAmount: '40' })
  const [told] = await Promise.all([answerQuestion(true), page.saveOrder(SAVE)])
  expect([told, page.hasUnsavedChanges, lineOf(page, mine)?.currentAmount]).toEqual([
    '单据已审核，未保存的内容仅供查看',
    true,
    '40',
  ])
})

test('changing the dates of a saved settlement starts no new search, unless the lines were cleared', async () => {
  const [sale, other] = [await createSoldDocument(50), await createSoldDocument(20)]
  const page = await opened({ id: await settleAsColleague({ [sale]: 30 }, 'NORMAL') })
  await page.apply({ header: { startTime: '2020-01-01', endTime: '2020-01-31' } })
  await page.goAdd()
  await page.saveOrder(SAVE)
  expect([page.state, page.tableData.map(line => Number(line.currentAmount))]).toEqual([SAVED, [30]])
  expect(await desk.getRequests('queryNoSettleOrders')).toEqual([])

  await page.goBack()
  await page.apply({ header: { startTime: getToday(), endTime: getToday() }, lines: [] })
  await page.goAdd()
  expect(lineOf(page, other).currentAmount).toBe(20)
  await page.goBack()
  await page.apply({ header: { startTime: '2020-01-01', endTime: '2020-01-31' } })
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '当前时间未查询到单据'])
})

test('a restored draft keeps its lines, and searches again if its dates were changed', async () => {
  const id = await createSoldDocument(100)
  const before = await openNewSettlement()
  await enterLine(before, lineOf(before, id), { currentAmount: '40' })
  const unseen = await createSoldDocument(30)
  const kept = JSON.stringify(before.tableData)
  const page = await opened()
  page.restoreDraft({ ...before.form }, JSON.parse(kept), false)
  await page.goBack()
  await page.goAdd()
  expect([page.hasEntry, JSON.stringify(page.tableData)]).toEqual([false, kept])

  // the dates were changed, but the user hadn't gone on to the lines yet
  page.restoreDraft({ ...before.form, startTime: '2020-01-01' }, JSON.parse(kept), false)
  expect(page.hasEntry).toBe(true)
  await page.goAdd()
  expect([lineOf(page, id), lineOf(page, unseen)].map(line => line.currentAmount)).toEqual(['40', 30])
})

test('a settlement can’t be saved with a line that has neither payment nor discount', async () => {
  const id = await createSoldDocument(100)
  const page = await openNewSettlement()
  const popup = openLinePopup(page, lineOf(page, id))
  await typeIntoField(popup, 'currentAmount', '0', 'enter')
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('单据中存在本次结算和优惠金额都为0的数据')
  expect(await sent('settleOrders')).toEqual([])
  page.editGood(page.tableData.indexOf(lineOf(page, id)), { ...lineOf(page, id), currentGiftAmount: '1' } as GoodsLine)
  await desk.sendCommand('task', { on: 'save', polls: 0, code: -1, msg: '保存失败' })
  await page.saveOrder(SAVE)
  expect([page.state, page.selectId, page.hasUnsavedChanges]).toEqual([EDITING, '', true])
  expect(await sent('settleOrders')).toHaveLength(1)
})
