import { expect, test, vi } from 'vitest'
import { today } from '@/common/date-helper'
import { $http } from '@/common/http'
import type { GoodsLine, TaskProgress } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectClientele, SelectMerchant } from '@/select-model'
import { answer, enterLine, openEditor, openLine, openScreen, say, typeInto, useDesk } from '@/testing/desk'
import settlements from '.'
import type CustomerSettlement from './add'
import { unpaid } from './controlGood'

const desk = useDesk()

async function opened(query?: Record<string, string>) {
  const page = await openEditor<CustomerSettlement>('wholeaseManagement/clienteleSettle', query)
  await page.init()
  return page
}

const customer = { customerId: '5005', customerName: '和平街食堂' }
/** A sale or return of the customer over so much. */
async function sold(amount: number, more: object = {}, voucherType = 'SL_WHOLESALE_SALE'): Promise<string> {
  const details = [{ goodsItemId: '1041', count: 1, price: amount, amount }]
  const voucher = { merchantId: '111', ...customer, state: 'AUDIT', ...more }
  return (await desk.order('document', { voucherType, voucher, details })).id
}

/** A settlement of the customer's documents, at its lines. */
async function begun() {
  const page = await opened()
  await page.apply({ header: { merchantId: '111', ...customer, payNo: '01', payName: '现金' } })
  await page.goAdd()
  return page
}
const lineOf = (page: CustomerSettlement, id: string) => page.tableData.find(line => line.originOrderId === id)!
const sent = async (path: string) =>
  (await desk.requests(path)).filter(({ method }) => method === 'POST').map(({ body }) => body)

test('all open documents of a customer are settled, saved and approved', async () => {
  const id = await sold(100, { paidAmount: 30, grantedAmount: 5 })
  const page = await begun()
  const line = lineOf(page, id)
  expect([page.hasEntry, line.currentAmount, unpaid(line)]).toEqual([false, 65, 0])

  await enterLine(page, line, { currentAmount: '61', currentGiftAmount: '5' })
  expect([overlay.toast, lineOf(page, id).currentAmount]).toEqual(['本次未付金额不能小于0', 65])
  await enterLine(page, line, { currentAmount: '1.23456' })
  expect(overlay.toast).toBe('请输入正确的结算金额,最多4位小数')
  await enterLine(page, line, { currentAmount: '60', currentGiftAmount: '5' })

  // a look at the header leaves what was typed
  await page.goBack()
  await page.goAdd()
  expect(lineOf(page, id).currentAmount).toBe('60')
  await page.saveOrder('NOAUDIT')
  expect([page.state, page.form.state, overlay.toast]).toEqual(['2', 'NOAUDIT', '保存成功'])
  await page.saveOrder('AUDIT')
  expect([page.state, page.form.state]).toEqual(['3', 'AUDIT'])

  const [first] = await sent('settleOrders/create')
  expect(first).toMatchObject({ ...customer, payNo: '01', state: 'NORMAL' })
  expect(first.details).toContainEqual({ originOrderId: id, currentAmount: '60', currentGiftAmount: '5', remark: '' })
  expect((await sent(`settleOrders/${page.selectId}/update`)).map(({ state }) => state)).toEqual(['CHECKED'])
  const next = await begun()
  expect(lineOf(next, id)).toBeUndefined()
})

test('a return is settled by size, with the sign that it came with', async () => {
  const ids = [await sold(50, {}, 'SL_WHOLESALE_REFUND'), await sold(50, {}, 'SL_WHOLESALE_REFUND')]
  ids.push(await sold(50, {}, 'SL_WHOLESALE_REFUND'))
  const page = await begun()
  const settled: unknown[] = []
  for (const line of ids.map(id => lineOf(page, id))) {
    await enterLine(page, line, { currentAmount: '51' })
    expect(overlay.toast).toBe('本次未付金额不能小于0')
    await enterLine(page, line, { currentAmount: '20' })
    const { totalAmount, currentAmount } = lineOf(page, String(line.originOrderId))
    settled.push([totalAmount, currentAmount])
  }
  expect(settled).toContainEqual([-50, '-20'])
  expect(settled).toContainEqual([50, '20'])
})

test('other days bring other documents, another customer none of the last', async () => {
  const id = await sold(100)
  const page = await begun()
  await enterLine(page, lineOf(page, id), { currentAmount: '40', currentGiftAmount: '5' })
  await page.goBack()
  await page.apply({ header: { startTime: '2020-01-01' } })
  await page.goAdd()
  expect(lineOf(page, id)).toMatchObject({ currentAmount: '40', currentGiftAmount: '5' })
  const [asked] = (await desk.requests('queryNoSettleOrders')).slice(-1)
  expect(asked?.query).toEqual({ merchantId: '111', customerId: '5005', startTime: '2020-01-01', endTime: today() })

  await page.goBack()
  const choose = (yes: boolean) =>
    Promise.all([page.selectDkRow(page.headerRows[1]!), answer(SelectClientele, { id: '0', name: '新客户' }), say(yes)])
  await choose(false)
  expect(page.form.customerId).toBe('5005')
  // the same one, whose id comes as a number, is no other
  await Promise.all([page.selectDkRow(page.headerRows[1]!), answer(SelectClientele, { id: 5005, name: '和平街食堂' })])
  expect(lineOf(page, id).currentAmount).toBe('40')
  await choose(true)
  await page.goAdd()
  expect([page.hasEntry, page.tableData, overlay.toast]).toEqual([true, [], '当前时间未查询到单据'])

  const organisation = page.selectDkRow(page.headerRows[0]!)
  await Promise.all([organisation, answer(SelectMerchant, { id: '112', name: '解放路店' }), say(true)])
  expect([page.form.merchantId, page.form.customerId]).toEqual(['112', ''])
})

test('only a settlement that nobody has approved can be changed or deleted', () => {
  const page = new DocumentListMixin(openScreen('/pages/wholeaseManagement/clienteleSettle/index'), settlements)
  const buttons = (key: string) =>
    page.buttons({ id: '1', no: 'PX1', state: { key, text: '' } }).map(({ text }) => text)
  expect([buttons('NORMAL'), buttons('CHECKED')]).toEqual([['查看', '编辑', '删除'], ['查看']])
})

/** A colleague saves or approves a settlement of the customer's documents; gives its id. */
async function settled(amounts: Record<string, number>, state = 'CHECKED') {
  const details = Object.entries(amounts).map(([originOrderId, currentAmount]) => ({ originOrderId, currentAmount }))
  const body = { merchantId: '111', ...customer, payNo: '01', state, details }
  const { content: taskId } = await $http.postJSON('ls/wholesale/settleOrders/create', body)
  const { content } = await $http.get<TaskProgress>('system/redisTask/fetchTaskProcess', { taskId })
  return String(content!.order!.id)
}

test("a colleague's settlement shows in the lines once the server has refused one", async () => {
  const id = await sold(100)
  const mine = await begun()
  await enterLine(mine, lineOf(mine, id), { currentAmount: '80' })
  await mine.saveOrder('NOAUDIT')
  await settled({ [id]: 30 })
  await mine.saveOrder('AUDIT')
  expect([mine.state, lineOf(mine, id).paidAmount, lineOf(mine, id).currentAmount]).toEqual(['2', 30, '80'])
  await mine.saveOrder('NOAUDIT')
  expect([mine.hasEntry, overlay.toast]).toEqual([false, '本次未付金额不能小于0'])
})

test('what a colleague has settled whole goes, and is named; the rest can be settled', async () => {
  const [gone, stays] = [await sold(100), await sold(50)]
  const page = await begun()
  await enterLine(page, lineOf(page, stays), { currentAmount: '40' })
  const { name } = lineOf(page, gone)
  await settled({ [gone]: 100 })
  const refusal = { status: 5000, success: false, message: '未付金额不足' }
  const refused = async () => {
    await desk.order('on', { path: 'settleOrders/create', reply: refusal })
    await page.saveOrder('NOAUDIT')
  }
  // a look-up that fails tells nothing
  await desk.order('on', { path: 'queryNoSettleOrders', reply: refusal })
  await refused()
  expect(lineOf(page, gone).currentAmount).toBe(100)

  const [told] = await Promise.all([say(true), refused()])
  expect(told).toBe(`${name}已不在待结算单据中，已从明细中移除`)
  expect([lineOf(page, gone), lineOf(page, stays).currentAmount]).toEqual([undefined, '40'])

  // a saved one shows by itself that nothing is left to pay, and can be saved without it
  const id = await settled({ [stays]: 50, [await sold(20)]: 20 }, 'NORMAL')
  await settled({ [stays]: 50 })
  const saved = await opened({ id })
  const [toldAgain] = await Promise.all([say(true), saved.saveOrder('NOAUDIT')])
  await saved.saveOrder('NOAUDIT')
  expect([toldAgain, saved.state, lineOf(saved, stays)]).toEqual([
    expect.stringContaining('从明细中移除'),
    '2',
    undefined,
  ])

  // the same when an approval is refused
  const [rest] = saved.tableData
  await settled({ [String(rest!.originOrderId)]: 20 })
  const [toldAtLast] = await Promise.all([say(true), saved.saveOrder('AUDIT')])
  expect([toldAtLast, saved.tableData]).toEqual([expect.stringContaining(rest!.name!), []])
})

test('what a colleague has changed is read before it is approved, also when that was refused', async () => {
  const sale = await sold(50)
  const id = await settled({ [sale]: 50 }, 'NORMAL')
  const page = await opened({ id })
  await page.saveOrder('NOAUDIT')
  const changes = async (currentAmount: string) => {
    const other = await opened({ id })
    await enterLine(other, lineOf(other, sale), { currentAmount })
    await other.saveOrder('NOAUDIT')
  }
  const approves = async () => {
    const [told] = await Promise.all([say(true), page.saveOrder('AUDIT'), page.saveOrder('AUDIT')])
    return [told, Number(lineOf(page, sale).currentAmount), page.state]
  }
  await changes('40')
  expect(await approves()).toEqual(['单据在上次保存后有变动', 40, '2'])

  const late = { method: 'POST', path: `${id}/update`, delay: 1500, reply: { status: 5000, message: '系统繁忙' } }
  await desk.order('on', late)
  const approved = approves()
  await vi.waitUntil(async () => (await sent(`${id}/update`)).at(-1)?.state === 'CHECKED')
  await changes('30')
  expect([await approved, overlay.toast]).toEqual([['单据在上次保存后有变动', 30, '2'], '系统繁忙'])
  await page.saveOrder('AUDIT')
  expect([page.state, dialogs.length]).toEqual(['3', 0])
})

test('a settlement that a colleague has approved meanwhile keeps what was typed', async () => {
  const mine = await sold(50)
  const id = await settled({ [mine]: 50 }, 'NORMAL')
  const [page, other] = [await opened({ id }), await opened({ id })]
  await other.saveOrder('NOAUDIT')
  await other.saveOrder('AUDIT')
  await enterLine(page, lineOf(page, mine), { currentAmount: '40' })
  const [told] = await Promise.all([say(true), page.saveOrder('NOAUDIT')])
  expect([told, page.unsaved, lineOf(page, mine)?.currentAmount]).toEqual([
    '单据已审核，未保存的内容仅供查看',
    true,
    '40',
  ])
})

test("a saved settlement's lines are its own, whatever its days say, until it is another customer's", async () => {
  const [sale, other] = [await sold(50), await sold(20)]
  const page = await opened({ id: await settled({ [sale]: 30 }, 'NORMAL') })
  await page.apply({ header: { startTime: '2020-01-01', endTime: '2020-01-31' } })
  await page.goAdd()
  await page.saveOrder('NOAUDIT')
  expect([page.state, page.tableData.map(line => Number(line.currentAmount))]).toEqual(['2', [30]])
  expect(await desk.requests('queryNoSettleOrders')).toEqual([])

  await page.goBack()
  await page.apply({ header: { startTime: today(), endTime: today() }, lines: [] })
  await page.goAdd()
  expect(lineOf(page, other).currentAmount).toBe(20)
  await page.goBack()
  await page.apply({ header: { startTime: '2020-01-01', endTime: '2020-01-31' } })
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '当前时间未查询到单据'])
})

test('unsaved work comes back as it was left, and knows the days of its lines', async () => {
  const id = await sold(100)
  const before = await begun()
  await enterLine(before, lineOf(before, id), { currentAmount: '40' })
  const unseen = await sold(30)
  const kept = JSON.stringify(before.tableData)
  const page = await opened()
  page.takeUp({ ...before.form }, JSON.parse(kept), false)
  await page.goBack()
  await page.goAdd()
  expect([page.hasEntry, JSON.stringify(page.tableData)]).toEqual([false, kept])

  // other days had been chosen, but their documents not looked up yet
  page.takeUp({ ...before.form, startTime: '2020-01-01' }, JSON.parse(kept), false)
  expect(page.hasEntry).toBe(true)
  await page.goAdd()
  expect([lineOf(page, id), lineOf(page, unseen)].map(line => line.currentAmount)).toEqual(['40', 30])
})

test('nothing goes out with a document of which nothing is settled', async () => {
  const id = await sold(100)
  const page = await begun()
  const popup = openLine(page, lineOf(page, id))
  await typeInto(popup, 'currentAmount', '0', 'enter')
  await page.saveOrder('NOAUDIT')
  expect(overlay.toast).toBe('单据中存在本次结算和优惠金额都为0的数据')
  expect(await sent('settleOrders')).toEqual([])
  page.editGood(page.tableData.indexOf(lineOf(page, id)), { ...lineOf(page, id), currentGiftAmount: '1' } as GoodsLine)
  await desk.order('task', { on: 'save', polls: 0, code: -1, msg: '保存失败' })
  await page.saveOrder('NOAUDIT')
  expect([page.state, page.selectId, page.unsaved]).toEqual(['1', '', true])
})
