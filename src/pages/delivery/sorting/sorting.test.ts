import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { getUserInfo } from '@/common/session'
import { getEnumKey } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import { DocumentListMixin } from '@/documents/list/document-list'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { registerCodeUnlessRepeated } from '@/platform/scans'
import { storage } from '@/platform/storage'
import { SelectBatch, SelectCustomer } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  openScreen,
  pressKeys,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { RequisitionSorting } from '../requireGoodsHandle/requisition-sorting'
import tasks from '../sortingTask'
import type { PickList } from './pick-list'
import type { PickPopup } from './pick-popup'
import { calculatePickTotals, fillInMissingLineFields, type PickLine } from './pick-row'
import { NewUnitForm, PurchaseUnits } from './purchase-units'
import SelectUnitList from './SelectUnitList.vue'
import { SortingTask } from './sorting-task'

const desk = useStandInServer()

test.each<[string, PickLine, Partial<PickLine>]>([
  ['boxes of 12 pieces', { unit: '瓶', purchaseUnit: '箱', unitCount: '2', purchaseRatio: 12 }, { totalCount: 24 }],
  [
    'pieces, if the server sends a ratio of 0',
    { unit: '盒', unitCount: 5, purchaseRatio: '0.0000' },
    { purchaseUnit: '盒', totalCount: 5 },
  ],
  [
    'a total with at most four decimals',
    { unit: '瓶', unitCount: 1, purchaseRatio: '0.33333' },
    { totalCount: 0.3333 },
  ],
  [
    '10 斤 are 5 KG',
    { hasWeigh: '1', unit: 'KG', purchaseUnit: '斤', unitCount: '10' },
    { totalCount: 5, purchaseRatio: 2 },
  ],
  [
    '3 KG are 6 斤',
    { hasWeigh: 1, unit: '斤', purchaseUnit: 'KG', unitCount: 3 },
    { totalCount: 6, purchaseRatio: 0.5 },
  ],
  ['500 克 are half a 千克', { hasWeigh: 1, unit: '千克', purchaseUnit: '克', unitCount: 500 }, { totalCount: 0.5 }],
  ['5 市斤 are 5 × 500g', { hasWeigh: 1, unit: '500g', purchaseUnit: '市斤', unitCount: 5 }, { totalCount: 5 }],
  [
    'weighed crates',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', unitCount: '4', grossWeight: '10.5', tareWeight: '0.5' },
    { purchaseRatio: 10, totalCount: 40, totalGrossWeight: 42, totalTareWeight: 2 },
  ],
  [
    'a product that is kept in boxes, but picked by weight',
    { hasWeigh: '1', unit: '盒', purchaseUnit: '斤', unitCount: 4, grossWeight: 3, tareWeight: 1 },
    { purchaseRatio: 2, totalCount: 8, totalGrossWeight: 12, totalTareWeight: 4 },
  ],
  [
    'empty crates',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', unitCount: 4, grossWeight: 2, tareWeight: 2 },
    { purchaseRatio: 0, totalCount: 0 },
  ],
  [
    'crates without weights, but with a known content',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', purchaseRatio: 10, grossWeight: 0, tareWeight: 0, unitCount: 4 },
    { purchaseRatio: 10, totalCount: 40 },
  ],
  [
    'crates whose gross weight is the same as their content',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', purchaseRatio: 10, grossWeight: 10, unitCount: 4 },
    { purchaseRatio: 10, totalCount: 40 },
  ],
  [
    'crates with gross weight and content, but no tare',
    {
      hasWeigh: '1',
      unit: 'kg',
      purchaseUnit: '箱',
      purchaseRatio: 10,
      grossWeight: 12.5,
      tareWeight: 0,
      unitCount: 4,
    },
    { purchaseRatio: 10, totalCount: 40 },
  ],
  [
    'crates with tare and content, but no gross weight',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', purchaseRatio: 10, grossWeight: 0, tareWeight: 2, unitCount: 4 },
    { grossWeight: 12, purchaseRatio: 10, totalCount: 40, totalTareWeight: 8 },
  ],
  [
    'crates without weights and content',
    { hasWeigh: '1', unit: 'kg', purchaseUnit: '箱', unitCount: 4 },
    { totalCount: 0 },
  ],
])('the totals of a pick: %s', (_, line, totals) => {
  const completeLine = fillInMissingLineFields(line, {})
  expect({ ...completeLine, ...calculatePickTotals(completeLine) }).toMatchObject(totals)
})

const wafers = { goodsItemId: '1041', unit: '盒', hasWeigh: '0', spell: 'sdbg' }
const apples = { goodsItemId: '1168', unit: 'kg', hasWeigh: '1', spell: 'hfspg' }
const stores = [
  { merchantId: '111', merchantNo: '0001', merchantName: '人民路店' },
  { merchantId: '113', merchantNo: '0003', merchantName: '中山路店' },
]

/** Opens a task for two stores. Each of them needs a packed product and a weighed one. */
async function openTask(voucher: object = {}, query: Record<string, string> = {}): Promise<SortingTask> {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_REQUIRE_PICK',
    voucher: { state: 'AUDIT', handleState: 'PICKING', merchantId: '101', warehouseId: '1011', ...voucher },
    details: [wafers, apples].flatMap(goods =>
      stores.map(store => ({ ...goods, ...store, warehouseId: '1011', adviceCount: 10, count: 0 })),
    ),
  })
  const page = new SortingTask(openScreen('/pages/delivery/sortingTask/add', { id, ...query }))
  await page.init()
  return page
}

/** Opens a task whose rows are stores instead of products. */
async function openTaskByStore(): Promise<SortingTask> {
  const page = await openTask()
  page.summaryMethod = 'BRANCH'
  await page.init()
  return page
}

async function openRow(page: SortingTask, at = 0): Promise<PickList> {
  await page.openOrCompleteRow(page.rows[at]!)
  return page.openedList!
}

/** Taps a line, and returns its popup. */
async function openLine(list: PickList, at = 0): Promise<PickPopup> {
  void list.openOrCompleteRow(list.rows[at]!)
  const popup = (await waitForDialog(ControlGood)).props.popup as PickPopup
  popup.setInitialValues()
  return popup
}

/** Presses Enter in the popup, which closes if the pick was saved. Returns whether it was. */
async function pressEnter(popup: PickPopup): Promise<boolean> {
  const line = await popup.changeValue('enter')
  if (line) dialogs.at(-1)?.close(line)
  return line !== undefined
}

const getSentBodies = async (path = 'pickingGoods') => (await desk.getRequests(path)).map(({ body }) => body)

test('opening a task starts the work; if the task is only viewed, the work does not start and nothing can be changed', async () => {
  const page = await openTask({ handleState: 'NO' })
  await vi.waitUntil(() => page.workState.canWorkOnTask)
  expect(page.workState.label).toBe('正在分拣')

  for (const handleState of ['NO', 'PICKING']) {
    const viewed = await openTask({ handleState }, { show: '1' })
    await viewed.workState.chooseTaskState()
    const list = await openRow(viewed)
    await list.openOrCompleteRow(list.rows[0]!)
    viewed.summaryMethod = 'BRANCH'
    expect([list.handleCode('100001'), dialogs.length, viewed.form.handleState]).toEqual([false, 0, handleState])
  }
  expect(await getSentBodies('startPicking')).toHaveLength(1)
})

test('a product that is scanned before the work has started opens afterwards', async () => {
  await desk.sendCommand('on', { path: 'startPicking', delay: 300 })
  const page = await openTask({ handleState: 'NO' })
  expect([page.handleCode('100001'), page.openedList, overlay.spinners.length]).toEqual([true, undefined, 1])
  page.handleCode('100128')
  await vi.waitUntil(() => page.openedList)
  expect(page.workState.canWorkOnTask).toBe(true)
  // the next product doesn't replace the open one
  await vi.waitUntil(() => overlay.toast)
  expect([overlay.toast, page.openedList?.row.no]).toEqual(['未录入100128', '100001'])
})

test('each pick is saved immediately, and counted in its row when the user returns to the rows', async () => {
  const page = await openTask()
  const list = await openRow(page, 1)
  const popup = await openLine(list)
  const unit = popup.getLineTexts().find(({ label }) => label === '分拣单位')!.openPicker!()
  await Promise.all([unit, answerDialog(SelectUnitList, { purchaseUnit: '筐', purchaseRatio: 3, grossWeight: 0 })])
  await typeIntoField(popup, 'unitCount', '2')
  expect(popup.goodMsg.totalCount).toBe(6)
  await typeIntoField(popup, 'grossWeight', '9')
  await typeIntoField(popup, 'tareWeight', '10')
  expect(await pressEnter(popup)).toBe(false)
  expect([overlay.toast, await getSentBodies()]).toEqual(['皮重不能大于毛重，请重新填写', []])

  await typeIntoField(popup, 'tareWeight', '8.5')
  await typeIntoField(popup, 'grossWeight', '12')
  Object.assign(popup.goodMsg, { locationId: '7', locationName: 'A7', locationNo: '07' })
  expect(await pressEnter(popup)).toBe(true)
  expect(await getSentBodies()).toEqual([
    {
      ...{ goodsId: '1168', voucherId: page.selectId, merchantId: '111', warehouseId: '1011', purchaseUnit: '筐' },
      ...{ unitCount: 2, grossWeight: 12, tareWeight: 8.5, purchaseRatio: 3.5 },
      ...{ locationId: '7', locationName: 'A7', locationNo: '07' },
    },
  ])
  expect([list.lines[0]?.totalCount, list.lines[1]?.totalCount]).toEqual([7, undefined])
  // a pick can also be for a customer of the store
  list.lines = list.lines.map(line => ({ ...line, customerId: '5001' }))
  await desk.sendCommand('on', { path: 'pickingGoods', reply: { status: 2000 } })
  await pressEnter(await openLine(list, 1))
  expect((await getSentBodies()).at(-1)).toMatchObject({ merchantId: '113', customerId: '5001' })
  const leaving = page.goBack()
  // the rows appear at once, while they are still being loaded
  expect(page.openedList).toBeUndefined()
  await leaving
  expect(page.rows[1]).toMatchObject({ count: 7, noPickingCount: 13 })
})

test('crates without a weight are rejected, and the gross weight gets the focus', async () => {
  const page = await openTask()
  const popup = await openLine(await openRow(page, 1))
  const unit = popup.getLineTexts().find(({ label }) => label === '分拣单位')!.openPicker!()
  await Promise.all([unit, answerDialog(SelectUnitList, { purchaseUnit: '筐' })])
  await typeIntoField(popup, 'unitCount', '2')
  expect([await pressEnter(popup), overlay.toast, await getSentBodies()]).toEqual([false, '皮重不能大于等于毛重', []])
  await pressKeys(popup, '11')
  expect([await pressEnter(popup), await getSentBodies()]).toMatchObject([true, [{ unitCount: 2, purchaseRatio: 11 }]])

  // without any crates, there is nothing to weigh
  const none = await openLine(page.openedList!, 1)
  none.goodMsg.purchaseUnit = '筐'
  await typeIntoField(none, 'unitCount', '0')
  expect(await pressEnter(none)).toBe(true)
})

test('after a lost response, the app checks whether the pick was saved before sending it again', async () => {
  const page = await openTask()
  const list = await openRow(page)
  const popup = await openLine(list)
  await typeIntoField(popup, 'unitCount', '6')
  await desk.sendCommand('on', { path: 'pickingGoods', drop: true })
  expect([await pressEnter(popup), popup.goodMsg.unitCount]).toEqual([false, '6'])
  // nothing is sent as long as the app can't check whether the pick was saved
  await desk.sendCommand('on', { path: 'pickVouchers', refuse: true })
  expect(await pressEnter(popup)).toBe(false)
  expect([await pressEnter(popup), (await getSentBodies()).length, list.lines[0]?.count]).toEqual([true, 1, 6])

  // these picks don't reach the server: there is no connection, or a gateway responds in its place
  const next = await openLine(list, 1)
  await typeIntoField(next, 'unitCount', '5')
  for (const [answer, said] of [
    [{ refuse: true }, '请求失败'],
    [{ httpStatus: 502, body: '<html>' }, '请求失败'],
    [{ body: '{}' }, '未收到拣货结果'],
  ] as const) {
    await desk.sendCommand('on', { path: 'pickingGoods', ...answer })
    expect([await pressEnter(next), overlay.toast]).toEqual([false, said])
  }
  expect([await pressEnter(next), list.lines.map(line => line.totalCount)]).toEqual([true, [6, 5]])
  // if the rows can't be reloaded, opening the product again still shows what was picked
  await desk.sendCommand('on', { path: 'pickVouchers', refuse: true })
  await page.goBack()
  expect((await openRow(page)).lines.map(line => Number(line.unitCount))).toEqual([6, 5])
})

test('a line whose response was lost is loaded again before it opens', async () => {
  const page = await openTask()
  const list = await openRow(page)
  const popup = await openLine(list)
  await typeIntoField(popup, 'unitCount', '6')
  await desk.sendCommand('on', { path: 'pickingGoods', drop: true })
  expect(await pressEnter(popup)).toBe(false)
  // the user gives up, and there is still no connection
  await desk.sendCommand('on', { path: 'pickVouchers', refuse: true })
  overlay.toast = ''
  dialogs.at(-1)?.close()
  await vi.waitUntil(() => overlay.toast)
  expect((await openLine(list)).goodMsg.unitCount).toBe(6)
})

test('if the head office has removed a product in the meantime, the user gets a message and the current rows', async () => {
  const page = await openTask()
  const [removedRow] = page.rows
  page.mayBeOutdated = true
  const reply = { status: 2000, content: { voucher: { goodsDetails: [{ no: '9' }] } } }
  await desk.sendCommand('on', { path: 'pickVouchers', reply })
  await page.openOrCompleteRow(removedRow!)
  expect([overlay.toast, page.rows]).toEqual(['单据已被他人修改', [{ no: '9' }]])
})

test('the products for a single request are picked like those of a task, but without the number of pieces in a box', async () => {
  const details = [{ ...wafers, merchantId: '111', boxedNum: 24 }]
  const voucher = { state: 'AUDIT', handleState: 'PICKING', goodsDetails: [{ no: '100001', details }] }
  await desk.sendCommand('on', { path: 'getNormalDetails', reply: { status: 2000, content: { voucher } } })
  const page = new RequisitionSorting(openScreen('/pages/delivery/requireGoodsHandle/add', { id: '7' }))
  await page.init()
  const popup = await openLine(await openRow(page))
  expect(popup.goodMsg.boxedNum).toBe('')
  await typeIntoField(popup, 'unitCount', '2')
  await desk.sendCommand('on', { path: 'pickingGoods', reply: { status: 2000 } })
  expect(await pressEnter(popup)).toBe(true)
  expect(await getSentBodies('voucher/pickVouchers/7/pickingGoods')).toMatchObject([{ voucherId: '7', unitCount: 2 }])
})

test('a task that can’t be loaded can be loaded again', async () => {
  await desk.sendCommand('on', { path: '/update', reply: { status: 5000, success: false, message: '稍后再试' } })
  const page = await openTask({ handleState: 'NO' })
  expect([page.loading, overlay.toast, await getSentBodies('startPicking')]).toEqual(['failed', '稍后再试', []])
  await page.init()
  expect([page.loading, page.rows.length]).toEqual(['done', 2])
})

test.each(['GOODS', 'BRANCH'] as const)(
  'after a lost response, a pick is not confused with that of another customer: %s',
  async method => {
    const page = await openTask()
    const [first, second] = [{ customerId: '5001' }, { customerId: '5002' }]
    const answerWith = (...customers: object[]) => {
      const lines = customers.map(customer => ({ ...wafers, merchantId: '111', ...customer }))
      // two customers with the same name, whose rows contain nothing else about them
      const branchDetails = lines.map(line => ({ customerName: '王芳', details: [line] }))
      const voucher = { handleState: 'PICKING', goodsDetails: [{ no: '100001', details: lines }], branchDetails }
      return desk.sendCommand('on', { path: 'pickVouchers', reply: { status: 2000, content: { voucher } } })
    }
    page.summaryMethod = method
    await answerWith(first, second)
    await page.init()
    const popup = await openLine(await openRow(page))
    await typeIntoField(popup, 'unitCount', '2')
    await desk.sendCommand('on', { path: 'pickingGoods', httpStatus: 502, body: '<html>' })
    expect(await pressEnter(popup)).toBe(false)
    // the server has the same quantity for the other customer, and for this one from another batch
    await answerWith({ ...second, unitCount: 2 }, { ...first, unitCount: 2, batchId: '8' })
    await desk.sendCommand('on', { path: 'pickingGoods', reply: { status: 2000 } })
    expect(await pressEnter(popup)).toBe(true)
    expect((await getSentBodies()).map(({ customerId }) => customerId)).toEqual(['5001', '5001'])
  },
)

test('a tare that is too high is only reported once the user has left both weights', async () => {
  const popup = await openLine(await openRow(await openTask(), 1))
  Object.assign(popup.goodMsg, { purchaseUnit: '筐', grossWeight: 2, tareWeight: 3 })
  const toasts = []
  for (const field of ['grossWeight', 'tareWeight', 'unitCount'] as const) {
    await typeIntoField(popup, field)
    toasts.push(overlay.toast)
  }
  expect(toasts).toEqual(['', '', '皮重不能大于毛重，请重新填写'])
})

test('if another unit hides the focused field, the quantity gets the focus', async () => {
  const popup = await openLine(await openRow(await openTask(), 1))
  const choose = (unit?: object) => {
    const choice = popup.getLineTexts().find(({ label }) => label === '分拣单位')!
    return Promise.all([popup.openPicker(choice), answerDialog(SelectUnitList, unit)])
  }
  await choose({ purchaseUnit: '筐', purchaseRatio: 3, grossWeight: 0 })
  // if the user cancels, the unit stays
  await choose()
  expect(popup.goodMsg).toMatchObject({ purchaseUnit: '筐', purchaseRatio: 3 })
  await typeIntoField(popup, 'grossWeight', '12')
  await choose({ purchaseUnit: 'kg', purchaseRatio: 1 })
  await popup.changeValue('23.5')
  expect(popup.goodMsg).toMatchObject({ unitCount: '23.5', totalCount: 23.5 })
})

test('a rejected pick shows the reason and keeps the typed values', async () => {
  const page = await openTask({ warehouseId: '1013' })
  const list = await openRow(page, 1)
  const popup = await openLine(list)
  const unit = popup.getLineTexts().find(({ label }) => label === '分拣单位')!.openPicker!()
  await Promise.all([unit, answerDialog(SelectUnitList, { purchaseUnit: '斤', purchaseRatio: 2 })])
  await typeIntoField(popup, 'unitCount', '6')
  expect(await pressEnter(popup)).toBe(false)
  expect(overlay.toast).toBe('请选择批次号')
  const batch = (count: number) => ({ id: 'gone', batchNo: 'PC1', count, price: 3 })
  const pick = () => popup.getLineTexts().find(({ label }) => label === '批次号')!.openPicker!()
  await Promise.all([pick(), answerDialog(SelectBatch, batch(2))])
  expect(await pressEnter(popup)).toBe(false)
  expect(overlay.toast).toBe('分拣数量不能大于批次库存数量')
  await Promise.all([pick(), answerDialog(SelectBatch, batch(5))])
  expect(await pressEnter(popup)).toBe(false)
  expect(overlay.toast).toContain('的批次【PC1】库存不足')

  await $http.post(`voucher/pickVouchers/${page.selectId}/finishPicking`)
  expect(await pressEnter(popup)).toBe(false)
  expect([overlay.toast, popup.goodMsg.unitCount]).toEqual(['分拣任务不在分拣中，不能拣货', '6'])
  dialogs.at(-1)?.close()
  await page.goBack()
  expect([page.workState.label, page.workState.canWorkOnTask]).toEqual(['分拣完成', false])
  // a tap on a line shows why it doesn't open
  const closed = await openRow(page)
  await closed.openOrCompleteRow(closed.rows[0]!)
  expect([overlay.toast, dialogs.length]).toEqual(['分拣完成', 0])
})

test('the colours of the rows and the totals show the progress of the work', async () => {
  const page = await openTask()
  await desk.sendCommand('on', { path: 'pickVouchers', reply: { content: { settings: null } }, merge: true })
  await page.init()
  expect(page.loading).toBe('done')
  page.tableData = [
    { count: 0, adviceCount: 6, noPickingCount: 6 },
    { count: 3, adviceCount: 6, noPickingCount: 3 },
    { count: 6, adviceCount: 6, noPickingCount: '0' },
    { count: 7, adviceCount: 6 },
  ]
  const rows = page.rows.map(row => page.describeRow(row))
  expect(rows.map(({ tint }) => tint)).toEqual(['', 'short', 'complete', 'over'])
  const warning = 'var(--warning)'
  expect(rows.map(({ values }) => values[1]?.colour)).toEqual([warning, warning, undefined, undefined])
  expect(page.totals.map(({ text }) => text)).toEqual(['4', '2', '2'])
})

test('another batch method changes the open popup; if the warehouse has changing locations, each pick asks for one', async () => {
  const page = await openTask({ warehouseId: '1014', warehouseBatchOutWay: 'XJXC' })
  Object.assign(page.form, { warehouseBatchOutWay: 'XJXC', batchOutWay: 'BO' })
  const list = await openRow(page)
  const popup = await openLine(list)
  const labels = () => popup.getLineTexts().map(({ label }) => label)
  expect(labels()).toEqual(['门店', '要货数量'])
  void page.header.infos.find(({ label }) => label === '出库方式')!.openPicker!()
  await answerDialog(SelectCustomer, { value: 'BO' })
  await vi.waitUntil(() => labels().length > 2)
  // without a batch, there is no stock to show
  expect(labels()).toEqual(['门店', '要货数量', '批次号'])
  Object.assign(popup.goodMsg, { batchId: '9', batchNo: 'PC9', productTime: '2026-01-01' })
  Object.assign(page.form, page.batches.getBatchSelectionFields('CK'))

  await typeIntoField(popup, 'unitCount', '2')
  const away = pressEnter(popup)
  await answerDialog(WarehouseLocation)
  expect([await away, (await getSentBodies()).length]).toEqual([false, 0])
  const stored = pressEnter(popup)
  const { line } = (await waitForDialog(WarehouseLocation)).props as { line: PickLine }
  await answerDialog(WarehouseLocation, { ...line, locationId: '7', locationName: 'A7' })
  expect([await stored, line.unitCount, list.lines[0]?.locationName]).toEqual([true, '2', 'A7'])
  const [pick] = await getSentBodies()
  expect([pick.unitCount, pick.batchId, pick.batchNo, pick.productTime]).toEqual([2, undefined, undefined, undefined])
  // the next line starts with its own location
  const next = pressEnter(await openLine(list, 1))
  expect(await answerDialog(WarehouseLocation)).toMatchObject({ line: { locationId: '1014148' } })
  expect(await next).toBe(false)
  dialogs.at(-1)?.close()

  // The same quantity is already saved, but with another location. The first attempt doesn't reach the server; the second one does, but its
  // response is lost.
  const again = await openLine(list)
  for (const [fate, offered] of [
    [{ refuse: true }, '7'],
    [{ drop: true }, '8'],
  ] as const) {
    await desk.sendCommand('on', { path: 'pickingGoods', ...fate })
    const done = pressEnter(again)
    const { line } = (await waitForDialog(WarehouseLocation)).props as { line: PickLine }
    await answerDialog(WarehouseLocation, { ...line, locationId: '8' })
    expect([line.locationId, await done]).toEqual([offered, false])
  }
  expect([await pressEnter(again), list.lines[0]?.locationId, (await getSentBodies()).length]).toEqual([true, '8', 3])

  // in the list of a store, the user can also scan the location
  page.summaryMethod = 'BRANCH'
  await page.init()
  page.form.warehouseBatchOutWay = 'XJXC'
  void pressEnter(await openLine(await openRow(page)))
  expect((await answerDialog(WarehouseLocation)).codeQueue).toBeDefined()
})

test('in the list of a store, a scanned code opens its product; the next code waits until the popup is closed', async () => {
  const page = await openTask()
  page.search = 'sdb'
  void page.header.infos.find(({ label }) => label === '分拣方式')!.openPicker!()
  await answerDialog(SelectCustomer, { key: 'BRANCH', text: '按门店分拣' })
  await vi.waitUntil(() => page.summaryMethod === 'BRANCH')
  expect(page.rows.map(row => page.describeRow(row).name)).toEqual(['人民路店', '中山路店'])
  page.search = '0003'
  expect(page.rows).toHaveLength(1)

  const list = await openRow(page)
  expect([list.handleCode('100128'), list.handleCode('100001'), list.handleCode('nothing')]).toEqual([true, true, true])
  const first = await waitForDialog(ControlGood)
  expect((first.props.popup as PickPopup).goodMsg.no).toBe('100128')
  first.close()
  await vi.waitUntil(() => dialogs.length > 0)
  expect((dialogs[0]!.props.popup as PickPopup).goodMsg.no).toBe('100001')
  dialogs[0]!.close()
  await vi.waitUntil(() => overlay.toast === '未查询到商品：nothing')
})

test('in the list of a store, the camera opens a product, or enters another code as the search text', async () => {
  const list = await openRow(await openTaskByStore())
  const scan = vi.spyOn(scanner, 'scan')
  const [camera] = list.toolButtons
  for (const [code, search] of [
    ['100', '100'],
    // the user cancels
    ['', '100'],
    ['100128', ''],
  ] as const) {
    scan.mockResolvedValueOnce(code)
    await camera!.run()
    expect(list.search).toBe(search)
  }
  expect(((await waitForDialog(ControlGood)).props.popup as PickPopup).goodMsg.no).toBe('100128')
})

test('codes that are still waiting when the user leaves the list of a store open nothing', async () => {
  const page = await openTaskByStore()
  const list = await openRow(page)
  list.handleCode('100128')
  const { close } = await waitForDialog(ControlGood)
  list.handleCode('100001')
  page.openedList = undefined
  close()
  // the message lists both codes, because nothing was entered for the first one either
  await vi.waitUntil(() => overlay.toast.endsWith('100001'))
  expect(dialogs).toEqual([])
})

test('if a product is scanned again, typed keys do not replace the quantity that was picked before', async () => {
  const list = await openRow(await openTaskByStore())
  for (const [figure, kept] of [
    ['2', '2'],
    ['5', 2],
  ] as const) {
    await vi.waitUntil(() => registerCodeUnlessRepeated('100001', { isScanned: true }))
    list.handleCode('100001')
    const popup = (await waitForDialog(ControlGood)).props.popup as PickPopup
    popup.setInitialValues()
    popup.focusInitialField()
    await popup.changeValue(figure)
    expect(popup.goodMsg.unitCount).toBe(kept)
    if (figure === '2') await pressEnter(popup)
  }
})

test('the search text filters the rows, and the exact code of a product opens it', async () => {
  const page = await openTask()
  const [goods] = page.rows
  page.search = 'SDB'
  expect(page.rows).toEqual([goods])
  page.search = ''
  // a response without rows doesn't remove the loaded ones
  await desk.sendCommand('on', {
    path: 'pickVouchers',
    reply: { content: { voucher: { goodsDetails: null } } },
    merge: true,
  })
  await page.openOrCompleteRow(goods!)
  await page.goBack()
  expect([overlay.toast, page.rows.length]).toEqual(['加载失败', 2])
  expect([page.rows.length, page.handleCode('nothing'), page.handleCode('100128')]).toEqual([2, false, true])
  await vi.waitUntil(() => page.openedList)
  expect(page.openedList!.header.caption).toContain('100128')
  // in the list of stores, the code of another product is reported and not searched for
  const list = page.openedList!
  expect([list.handleCode('100128'), overlay.toast]).toEqual([true, '加载失败'])
  expect([list.handleCode('100001'), overlay.toast, list.handleCode('0003')]).toEqual([true, '未录入100001', false])
  // the number of a store in the list can also be the code of a product
  list.lines = list.lines.map(line => ({ ...line, merchantNo: '100001' }))
  expect(list.handleCode('100001')).toBe(false)
})

test('an incomplete task can be finished, and resumed later', async () => {
  const page = await openTask()
  const move = async (state: 'PICKING' | 'FINISH') => {
    const moved = page.workState.changeTaskState(state)
    return [await answerQuestion(true), await moved, page.workState.label]
  }
  expect(await page.workState.changeTaskState('PICKING')).toBe(false)
  // the response is lost, so the new state comes from loading the task again
  await desk.sendCommand('on', { path: 'finishPicking', drop: true })
  expect(await move('FINISH')).toEqual(['是否确认分拣成功?', true, '分拣完成'])
  Object.assign(page.form, page.batches.getBatchSelectionFields('BO'))
  await desk.sendCommand('on', { path: 'startPicking', reply: { status: 5000, success: false, message: '已在出库' } })
  expect(await move('PICKING')).toEqual(['是否确认开始分拣?', false, '分拣完成'])
  expect([overlay.toast, page.form.batchOutText]).toEqual(['已在出库', '按指定批次自由选择'])
  expect(await move('PICKING')).toEqual(['是否确认开始分拣?', true, '正在分拣'])
})

test('a new unit can’t weigh more empty than full', async () => {
  const units = new PurchaseUnits({ goodsId: '1168', unit: 'kg', hasWeigh: '1' })
  await units.loadUnits()
  const unit = new NewUnitForm(units)
  Object.assign(unit, { purchaseUnit: '袋', grossWeight: '10', tareWeight: '10' })
  expect([await unit.save(), overlay.toast]).toEqual([false, '皮重不能大于等于毛重'])
  // once the user has typed both weights, the form resets the tare
  unit.completeWeights()
  expect([unit.grossWeight, unit.tareWeight, unit.purchaseRatio]).toEqual(['10.00', '0.00', '10.00'])
  // a tare without a gross weight isn't wrong yet
  Object.assign(unit, { grossWeight: '0', tareWeight: '0.01', purchaseRatio: '0.00' })
  unit.completeWeights()
  expect([unit.tareWeight, unit.purchaseRatio]).toEqual(['0.01', '0.00'])
})

test('a new unit is saved together with the existing ones, which have to be loaded first', async () => {
  const goods = { goodsId: '1168', unit: 'kg', hasWeigh: '1' }
  await desk.sendCommand('on', { path: 'getGoodsUnits', reply: { status: 5000, success: false, message: '稍后再试' } })
  const units = new PurchaseUnits(goods)
  await units.loadUnits()
  expect([units.savedUnits, units.selectableUnits.map(one => one.purchaseUnit)]).toEqual([undefined, ['kg']])
  await desk.sendCommand('on', { path: 'getGoodsUnits', merge: true, reply: { content: null } })
  expect(await units.loadUnits()).toEqual([])

  await units.loadUnits()
  // in the meantime, a colleague adds another unit, and the product's own unit
  const unitList = [
    { purchaseUnit: 'kg', purchaseRatio: 1 },
    ...units.savedUnits!,
    { purchaseUnit: '箱', purchaseRatio: 5 },
  ]
  await $http.postJSON('delivery/deliveryPurchaseUnits/create', { goodsId: goods.goodsId, unitList })
  expect(units.selectableUnits.map(one => one.purchaseUnit)).toEqual(['筐', '斤', 'kg'])
  const unit = new NewUnitForm(units)
  expect([await unit.save(), overlay.toast]).toEqual([false, '请输入包装单位'])
  unit.purchaseUnit = ' 袋 '
  unit.tareWeight = '0.01'
  unit.completeWeights()
  unit.grossWeight = '0.135'
  unit.completeWeights()
  expect([unit.tareWeight, unit.purchaseRatio]).toEqual(['0.01', '0.125'])
  // a second tap while the unit is being saved does nothing
  expect(await Promise.all([unit.save(), unit.save()])).toEqual([true, false])
  const [, body] = (await getSentBodies('deliveryPurchaseUnits/create')) as { unitList: object[] }[]
  expect(body!.unitList).toMatchObject([
    { purchaseUnit: '筐' },
    { purchaseUnit: '斤' },
    { purchaseUnit: '箱' },
    { purchaseUnit: '袋', purchaseRatio: 0.125, grossWeight: 0.135, tareWeight: 0.01 },
  ])

  const rejection = { status: 5000, success: false, message: '单位已停用' }
  await desk.sendCommand('on', { path: 'deliveryPurchaseUnits/create', reply: rejection })
  expect([await unit.save(), overlay.toast]).toEqual([false, '单位已停用'])
  // if a unit was saved but the response was lost, the next attempt replaces it
  await desk.sendCommand('on', { path: 'deliveryPurchaseUnits/create', drop: true })
  unit.purchaseUnit = '桶'
  expect(await unit.save()).toBe(false)
  unit.purchaseRatio = '6.00'
  expect(await unit.save()).toBe(true)
  const pails = (await units.loadUnits())!.filter(({ purchaseUnit }) => purchaseUnit === '桶')
  expect(pails).toMatchObject([{ purchaseRatio: 6 }])
  // that also works if another unit is added in between, or if one of the attempts doesn't reach the server
  for (const [name, ratio, answer] of [
    ['盆', '1', { drop: true }],
    ['盒', '2'],
    ['盆', '3', { refuse: true }],
    ['盆', '4'],
  ] as const) {
    if (answer) await desk.sendCommand('on', { path: 'deliveryPurchaseUnits/create', ...answer })
    Object.assign(unit, { purchaseUnit: name, purchaseRatio: ratio })
    await unit.save()
  }
  expect((await units.loadUnits())!.slice(-2)).toMatchObject([
    { purchaseUnit: '盒', purchaseRatio: 2 },
    { purchaseUnit: '盆', purchaseRatio: 4 },
  ])
})

test('the list shows the tasks of the signed-in user, who can start them until the products have left the warehouse', async () => {
  const page = new DocumentListMixin(openScreen('/pages/delivery/sortingTask/index'), tasks)
  await vi.waitUntil(() => page.list.rows.length > 0)
  const buttons = (state: string) =>
    page.getRowButtons(page.list.rows.find(row => getEnumKey(row.handleState) === state)!).map(({ text }) => text)
  expect([buttons('NO'), buttons('FINISH'), buttons('STORE_OUT')]).toEqual([
    ['查看', '开始分拣'],
    ['查看', '开始分拣'],
    ['查看'],
  ])
  storage.setJson('info', { ...getUserInfo(), employeeId: '3002' })
  await page.search()
  const asked = (await desk.getRequests('voucher/vouchers')).filter(({ path }) => path === 'voucher/vouchers')
  expect(asked.map(({ query }) => [query.state, query.hasWeigh, query.purchaseId])).toEqual([
    ['AUDIT', '0', '3001'],
    ['AUDIT', '0', '3002'],
  ])
})
