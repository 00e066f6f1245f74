import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { getUserInfo } from '@/common/session'
import { APPROVE, type GoodsLine, getEnumKey, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import { createEditor } from '@/documents/editor/screen'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { DocumentListMixin } from '@/documents/list/document-list'
import { getEditorDrafts, reloadDrafts } from '@/forms/drafts'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { registerCodeUnlessRepeated } from '@/platform/scans'
import { storage } from '@/platform/storage'
import { SelectDocuments, SelectGoods, SelectMerchant, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  openScreen,
  pressKeys,
  type TypedValues,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import tasks from './procurementTasks'
import type { PurchaseTaskPopup } from './procurementTasks/controlGood'
import { SelectGoodsSupplier } from './procurementTasks/pickers'
import { PurchaseTask } from './procurementTasks/purchase-task'
import SelectContainer from './procurementTasks/SelectContainer.vue'
import type PurchaseAcceptance from './procurementTasksAccept/add'

const desk = useStandInServer()
useMemoryTexts()

const biscuits = { goodsItemId: '1041', unit: '盒', hasWeigh: 0, spell: 'sdbg', adviceCount: 12 }
const apples = { goodsItemId: '1168', unit: 'kg', hasWeigh: 1, spell: 'hfspg', adviceCount: 20 }

const makeTask = (voucher: object = {}, details: readonly object[] = [biscuits, apples]) =>
  desk.sendCommand('document', {
    voucherType: 'SL_PURCHASE_TASK',
    voucher: { state: 'AUDIT', handleState: 'PICKING', merchantId: '101', warehouseId: '1011', ...voucher },
    details,
  })

async function openTask(id: string, query: Record<string, string> = {}): Promise<PurchaseTask> {
  const page = createEditor(PurchaseTask, openScreen('/pages/delivery/procurementTasks/add', { id, ...query }), tasks)
  await page.init()
  return page
}
const openNewTask = async (voucher: object = {}, query: Record<string, string> = {}, details?: readonly object[]) =>
  openTask((await makeTask(voucher, details)).id, query)

async function save(page: PurchaseTask): Promise<void> {
  const saved = page.saveOrder(SAVE)
  expect(await answerQuestion(true)).toBe('是否确认保存?')
  await saved
}
const CHANGED = '单据在上次保存后有变动，是否以未保存的内容继续?'
const getSaveRequests = () =>
  desk.getRequests('vouchers/create').then(all => all.filter(({ method }) => method === 'POST'))

// ---- calculated values ----

const counted = { name: '饼干', no: '1', unit: '盒', purchaseUnit: '箱', purchaseRatio: 6, hasWeigh: 0 }
const weighed = { name: '苹果', no: '2', unit: '斤', purchaseUnit: '筐', hasWeigh: 1 }

test.each<[string, GoodsLine, TypedValues, GoodsLine]>([
  [
    'the loaded price stays when the first quantity is typed',
    { ...counted, unitPrice: 12, price: 2 },
    { unitCount: ['1', '10'] },
    { unitPrice: 12, count: '60.00', amount: '120.00', price: '2.0000' },
  ],
  [
    'the price of a container is calculated from the price of one piece',
    { ...counted, price: 2 },
    { unitCount: '3' },
    { unitPrice: '12.0000', amount: '36.00', price: '2.0000' },
  ],
  [
    'the price stays when the quantity changes, whatever was typed in between',
    { ...counted, unitCount: 10, unitPrice: 12, price: 2, amount: 120, count: 60 },
    { unitCount: ['0', '', '1', '15'] },
    { unitPrice: 12, amount: '180.00', count: '90.00', price: '2.0000' },
  ],
  [
    'a quantity of 0 sets the amount to 0 and keeps the price',
    { ...counted, unitCount: 10, unitPrice: 12, price: 2, amount: 120, count: 60 },
    { unitCount: '0' },
    { unitPrice: 12, amount: '0.00', count: '0.00', price: 2 },
  ],
  [
    'a cleared quantity returns, with all values that depend on it',
    { ...counted, unitCount: 10, unitPrice: 12, price: 2, amount: 120, count: 60 },
    { unitCount: ['5', ''] },
    { unitCount: 10, unitPrice: 12, amount: 120, count: 60 },
  ],
  [
    'if the amount is typed before the quantity, the price is calculated',
    counted,
    { amount: '90', unitCount: '3' },
    { amount: '90', unitPrice: '30.0000', price: '5.0000' },
  ],
  [
    'if a container holds more pieces, each piece costs less',
    { ...counted, unitCount: 10, unitPrice: 12, price: 2, amount: 120, count: 60 },
    { purchaseRatio: '8' },
    { count: '80.00', amount: 120, price: '1.5000' },
  ],
  [
    'the totals of a weighed product follow from gross weight, quantity and price',
    { ...weighed, tareWeight: 2 },
    { grossWeight: '22', unitCount: '3', unitPrice: '50' },
    { purchaseRatio: '20.00', count: '60.00', totalGrossWeight: '66.00', totalTareWeight: '6.00', amount: '150.00' },
  ],
  [
    'weights are exact to the gram',
    { ...weighed, unit: 'kg', purchaseUnit: '盒', tareWeight: 0.01 },
    { grossWeight: '0.135', unitCount: '3' },
    { purchaseRatio: '0.125', count: '0.375', totalGrossWeight: '0.405' },
  ],
  [
    'the price of a container is calculated from the price by weight',
    { ...weighed, purchaseUnit: '斤', price: 3 },
    { unitCount: '2', grossWeight: ['1', '10'] },
    { unitPrice: '30.0000', amount: '60.00', price: '3.0000' },
  ],
  [
    'a typed amount stays when quantity and weights are typed after it',
    { ...weighed, price: 3 },
    { amount: '90', grossWeight: '10', unitCount: '2', tareWeight: '1' },
    { unitPrice: '45.0000', amount: '90', price: '5.0000' },
  ],
  [
    'the paid amount stays when a loose product is weighed again',
    { ...weighed, purchaseUnit: '斤', grossWeight: 1, purchaseRatio: 1, unitCount: 10, price: 3, amount: 30 },
    { grossWeight: '1.2' },
    { count: '12.00', amount: 30, price: '2.5000' },
  ],
  [
    'a saved amount stays when the first quantity is typed',
    { ...counted, amount: 90, unitCount: 0, unitPrice: 12 },
    { unitCount: '3' },
    { unitPrice: '30.0000', amount: 90, price: '5.0000' },
  ],
  [
    'the amount is exact, even if one unit costs less than a cent',
    { ...weighed, unit: 'kg', purchaseUnit: '克', price: 3 },
    { unitCount: '500' },
    { count: '0.50', amount: '1.50' },
  ],
  [
    'a price that was typed and deleted is ignored',
    { ...weighed, purchaseUnit: '斤', price: 3 },
    { unitPrice: ['2', ''], unitCount: '2', grossWeight: '10' },
    { unitPrice: '30.0000', amount: '60.00', price: '3.0000' },
  ],
  ...[counted, weighed, { ...weighed, purchaseUnit: '斤' }].map(
    (goods): [string, GoodsLine, TypedValues, GoodsLine] => [
      `an amount of 0 stays for any quantity of ${goods.name} by the ${goods.purchaseUnit}`,
      { ...goods, price: 2 },
      { amount: '0', unitCount: ['1', '12'], grossWeight: '10' },
      { unitPrice: 0, amount: '0', price: '0.0000' },
    ],
  ),
  [
    'a price without a quantity also sets the price of a piece',
    { ...counted, price: 2 },
    { unitPrice: '9' },
    { price: '1.5000' },
  ],
  [
    'an amount of 0 without a quantity sets the price to 0',
    { ...counted, price: 2 },
    { amount: '0' },
    { price: '0.0000' },
  ],
  [
    'a quantity in another unit of weight is converted',
    { ...weighed, unit: 'kg', purchaseUnit: '斤', price: 3 },
    { unitCount: '20' },
    { count: '10.00', amount: '30.00' },
  ],
  [
    'an amount of 0.5 does not count as 0 while it is being typed',
    { ...weighed, purchaseUnit: '斤', price: 2 },
    { amount: ['0', '0.', '0.5'], unitCount: '3', grossWeight: '10' },
    { unitPrice: '0.1667', amount: '0.5', price: '0.0167' },
  ],
  [
    'a typed price stays when a typed amount is deleted',
    { ...weighed, purchaseUnit: '斤', price: 3 },
    { unitPrice: '25', unitCount: '2', amount: ['5', ''], grossWeight: '10' },
    { unitPrice: '25', amount: '50.00', price: '2.5000' },
  ],
  [
    'a larger quantity of a weighed product raises the amount',
    { ...weighed, grossWeight: 22, tareWeight: 2, purchaseRatio: 20, unitCount: 3, unitPrice: 50, amount: 150 },
    { unitCount: '4' },
    { amount: '200.00', count: '80.00', price: '2.5000' },
  ],
  [
    'typing the old quantity again restores the saved amount',
    { ...weighed, purchaseRatio: 10, unitCount: 30, unitPrice: 33.33, amount: 1000 },
    { unitCount: ['3', '30'] },
    { amount: '1000.00', price: '3.3333' },
  ],
  [
    'missing total weights are calculated when the popup opens',
    { ...weighed, grossWeight: 22, tareWeight: 2, purchaseRatio: 20, unitCount: 3, count: 60 },
    {},
    { totalGrossWeight: '66.00', totalTareWeight: '6.00' },
  ],
])('the popup of a purchase task: %s', async (_, item, typed, result) => {
  const page = await openNewTask()
  page.tableData = [item]
  const { line } = await enterLine(page, item, typed)
  expect(line).toMatchObject(result)
})

test('a corrected quantity keeps the price; free products stay free when more of them are bought', async () => {
  const page = await openNewTask()
  // the buyer needn't enter the production date: the warehouse does
  page.settingForm.voucherQualityPeriod = true
  const item = { ...counted, unitPrice: 12, price: 2, qualityPeriod: 30 }
  page.tableData = [item]
  await enterLine(page, item, { unitCount: '7' }, { unitPrice: '10' }, { unitCount: '1' })
  expect(page.tableData).toMatchObject([{ unitPrice: '10', amount: '10.00' }])
  page.tableData = [item]
  await enterLine(page, item, { amount: '0' })
  await enterLine(page, page.tableData[0]!, { unitCount: '5' })
  expect(page.tableData).toMatchObject([{ unitPrice: 0, amount: '0.00' }])
  page.tableData = [item]
  await enterLine(page, item, { unitCount: '100000', amount: '3' })
  await enterLine(page, page.tableData[0]!, { unitCount: '200000' })
  expect(page.tableData).toMatchObject([{ amount: '6.00' }])
})

test('a product that the buyer adds keeps its price for any quantity', async () => {
  const page = await openNewTask()
  const catalogued = { name: '饼干', no: '7', unit: '盒', ratio: 6, purchasePrice: 12 }
  const { line } = await enterLine(page, catalogued, { unitCount: '2' }, { unitPrice: '10' }, { unitCount: '3' })
  expect(line).toMatchObject({ unitPrice: '10', amount: '30.00', count: '3.00', price: '10.0000' })
  // a deleted amount doesn't count as 0, whatever is typed next
  const taken = openLinePopup<PurchaseTaskPopup>(page, catalogued)
  await typeIntoField(taken, 'amount', '5', '')
  taken.commitFieldInput()
  await typeIntoField(taken, 'unitCount', '2')
  expect(await taken.changeValue('enter')).toMatchObject({ unitPrice: 12, amount: '24.00' })
  void page.toControl({ item: { ...catalogued, unit: 'kg', goodsType: 'WEIGH' }, type: 'add', index: NEW_LINE })
  const { popup } = (await waitForDialog(ControlGood)).props as { popup: PurchaseTaskPopup }
  expect(popup.visibleFields.map(({ label }) => label)).toContain('每（kg）毛重')
})

test('a container sets the tare, in the unit of the product; a tare above the gross weight is rejected', async () => {
  const page = await openNewTask()
  const pick = (popup: PurchaseTaskPopup, weight: number | null) => {
    const container = popup.getLineTexts().find(({ label }) => label === '采购容器')!
    return Promise.all([popup.openPicker(container), answerDialog(SelectContainer, { name: '3号筐', weight })])
  }
  for (const [unit, tare] of Object.entries({ 斤: 3, kg: 1.5, 克: 1500, 盒: 0 })) {
    const popup = openLinePopup<PurchaseTaskPopup>(page, { ...weighed, unit, purchaseUnit: '', grossWeight: 2000 })
    await pick(popup, 1.5)
    const { purchaseUnit, tareWeight, purchaseRatio } = popup.goodMsg
    expect([purchaseUnit, tareWeight, Number(purchaseRatio)]).toEqual(['3号筐', tare, 2000 - tare])
    await pick(popup, null)
    expect(popup.goodMsg.tareWeight).toBe(0)
  }
  // the buyer has to enter the gross weight, even if the weight of the empty container is unknown
  const loose = { ...weighed, purchaseUnit: '斤', purchasePrice: 3, grossWeight: '1.0000' }
  for (const [item, typed, ...holds] of [
    [weighed, '', 0, 0],
    [loose, '', 0, 0],
    [loose, '1', 0, 1],
    [{ ...loose, grossWeight: 9 }, '', 8, 9],
  ] as const) {
    const popup = openLinePopup<PurchaseTaskPopup>(page, item)
    if (typed) await typeIntoField(popup, 'grossWeight', typed)
    for (const [at, weight] of [0.5, null].entries()) {
      await pick(popup, weight)
      expect(Number(popup.goodMsg.purchaseRatio)).toBe(holds[at])
    }
  }
  const unknown = openLinePopup<PurchaseTaskPopup>(page, loose)
  await typeIntoField(unknown, 'tareWeight', '2')
  await pick(unknown, null)
  await typeIntoField(unknown, 'unitCount', '2')
  expect([await unknown.changeValue('enter'), overlay.toast]).toEqual([undefined, '皮重不能大于等于毛重'])
  await pressKeys(unknown, '10')
  expect(await unknown.changeValue('enter')).toMatchObject({ count: '20.00', unitPrice: '30.0000', amount: '60.00' })
  // the price of a container follows from its content, and stays when a quantity is typed
  const bought = openLinePopup<PurchaseTaskPopup>(page, {
    ...weighed,
    unit: 'kg',
    purchaseUnit: 'kg',
    grossWeight: 21.5,
    purchasePrice: 2,
  })
  await typeIntoField(bought, 'unitCount', '1')
  await pick(bought, 1.5)
  await pressKeys(bought, '3')
  expect(bought.goodMsg).toMatchObject({ unitCount: '3', unitPrice: '40.0000', amount: '120.00' })
  // what was paid for a loose product still counts once it has a container, and so does a typed price per kilogram
  const apples = { ...weighed, unit: 'kg', purchaseUnit: 'kg', price: 3 }
  const paid = { ...apples, unitCount: 7, unitPrice: 50, amount: 350, count: 7 }
  page.tableData = [apples, paid]
  for (const [item, typed] of [
    [paid, {}],
    [apples, { unitPrice: '2.5', unitCount: '7' }],
  ] as const) {
    const packed = openLinePopup<PurchaseTaskPopup>(page, item)
    for (const [field, text] of Object.entries(typed)) await typeIntoField(packed, field as keyof GoodsLine, text)
    await pick(packed, 1.5)
    // the suggestion still refers to the unit in which the head office has ordered
    expect(packed.getLineTexts()[0]?.label).toBe('建议采购重量')
    await typeIntoField(packed, 'grossWeight', '21.5')
    expect(await packed.changeValue('enter')).toMatchObject({ count: '140.00', price: '2.5000' })
  }
})

test('a tare above the gross weight is reported when the user leaves both weights, and again by Enter', async () => {
  const page = await openNewTask()
  const popup = openLinePopup<PurchaseTaskPopup>(page, { ...weighed, tareWeight: 2 })
  // without a quantity, the weights don't matter
  expect(await enterLine(page, popup.goodMsg)).toMatchObject({ stored: true })
  // a tare without a gross weight isn't wrong yet
  overlay.toast = ''
  await typeIntoField(popup, 'tareWeight', '2')
  await typeIntoField(popup, 'unitCount', '3')
  expect(overlay.toast).toBe('')
  expect([await popup.changeValue('enter'), overlay.toast]).toEqual([undefined, '皮重不得大于毛重'])
  expect(popup.focusKey).toBe('grossWeight')
  overlay.toast = ''
  await typeIntoField(popup, 'grossWeight', '1')
  await typeIntoField(popup, 'tareWeight')
  expect(overlay.toast).toBe('')
  await typeIntoField(popup, 'unitCount')
  expect(overlay.toast).toBe('皮重不得大于毛重')
  await typeIntoField(popup, 'grossWeight', '12')
  expect(await popup.changeValue('enter')).toMatchObject({ purchaseRatio: '10.00', count: '30.00' })
})

test('a user who cannot see prices cannot change them; the amount is calculated from the quantity and the old price', async () => {
  const page = await openNewTask()
  storage.setJson('info', { ...getUserInfo(), excludePrices: ['PURCHASE_PRICE'] })
  const bought = { ...counted, unitCount: 10, unitPrice: 12, price: 2.0416, amount: 120, count: 60 }
  page.tableData = [bought]
  const { line } = await enterLine(page, bought, { unitPrice: '1', amount: '1', unitCount: '15' })
  expect(line).toMatchObject({ unitPrice: 12, price: 2.0416, amount: '180.00', count: '90.00' })
  expect(page.describeRow(line).values.map(({ text }) => text)).toEqual(['0.000', '90.000', '--', '--'])
})

// ---- the task ----

test('opening a task starts the work; if the task is only viewed, the work does not start and nothing can be changed', async () => {
  const { id } = await makeTask({ handleState: 'NO' })
  const viewed = await openTask(id, { show: '1' })
  await viewed.workState.chooseTaskState()
  await viewed.openOrCompleteRow(viewed.rows[0]!)
  expect([
    viewed.toolButtons,
    viewed.getFooterButtons(),
    viewed.describeRow(viewed.rows[0]!).deleteOrReset,
    dialogs.length,
  ]).toEqual([[], [], undefined, 0])
  expect(viewed.workState.label).toBe('未采购')
  const [biscuit, apple] = viewed.tableData
  for (const code of [apple!.no!, apple!.code!, 'hfs']) {
    expect(viewed.handleCode(code)).toBe(false)
    viewed.search = code
    expect(viewed.rows).toEqual([apple])
  }
  viewed.search = ''
  expect(viewed.rows).toEqual([biscuit, apple])

  const page = await openTask(id)
  await vi.waitUntil(() => page.workState.canWorkOnTask)
  expect([
    page.workState.label,
    page.toolButtons.length,
    page.getFooterButtons().length,
    page.hasUnsavedChanges,
  ]).toEqual(['正在采购', 2, 1, false])
  expect((await desk.getRequests('startHandle')).length).toBe(1)
  expect(page.describeRow({ adviceCount: 12, unitCount: 2, purchaseRatio: 6 })).toMatchObject({ tint: 'complete' })
  expect(page.describeRow({ adviceCount: 12, unitCount: 12, purchaseRatio: '0.0000' })).toMatchObject({
    tint: 'complete',
  })
  page.settingForm = {}
  expect([page.toolButtons, page.describeRow(page.rows[0]!).deleteOrReset]).toEqual([[], undefined])
  await page.getScanGoods('100050')
  expect(await desk.getRequests('selectGoods')).toEqual([])
})

test('a save sends the old state and all lines, even those that the search hides; without a response, the lines stay unsaved', async () => {
  const page = await openNewTask()
  void page.openOrCompleteRow(page.tableData[1]!)
  const opened = await waitForDialog(ControlGood)
  expect((opened.props.popup as PurchaseTaskPopup).operation).toMatchObject({ type: 'edit', index: 1 })
  opened.close()
  page.search = 'SDB'
  await enterLine(page, page.tableData[1]!, { unitCount: '2' })
  expect([page.rows.length, page.totals[0]!.text]).toEqual([1, '2'])
  await desk.sendCommand('on', { path: 'vouchers/create', drop: true })
  await save(page)
  expect([page.hasUnsavedChanges, page.tableData[1]!.unitCount]).toEqual([true, '2'])

  // the first save has reached the server after all, but the app can't distinguish it from a colleague's save
  const saved = page.saveOrder(SAVE)
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([CHANGED, '是否确认保存?'])
  await saved
  expect([page.hasUnsavedChanges, overlay.toast, page.search, page.getFooterButtons()[0]!.isDisabled]).toEqual([
    false,
    '保存成功',
    'SDB',
    true,
  ])
  const { body } = (await getSaveRequests()).at(-1)!
  expect([body.details.length, body.voucher.state, body.voucher.handleState]).toEqual([2, 'AUDIT', 'PICKING'])
  await page.goBack()
  expect(dialogs.length).toBe(0)
})

test('a code that is scanned during a save opens its product afterwards', async () => {
  const page = await openNewTask()
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  // the search text may hide the product
  page.search = 'sdb'
  await desk.sendCommand('on', { path: 'vouchers/create', delay: 60 })
  const saved = page.saveOrder(SAVE)
  await answerQuestion(true)
  expect([page.submitLoading, page.handleCode(page.tableData[1]!.no!), dialogs.length]).toEqual([true, true, 0])
  // until then, the work can't be finished
  expect(await page.prepareToFinish()).toBe(false)
  await saved
  expect(((await waitForDialog(ControlGood)).props.popup as PurchaseTaskPopup).operation.index).toBe(1)
})

test('before the work is finished, the task is saved; if that fails, the work stays open', async () => {
  const page = await openNewTask()
  const done = async () => {
    const moved = page.workState.changeTaskState('FINISH')
    return [await answerQuestion(true), await moved, page.workState.label]
  }
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  await desk.sendCommand('on', {
    path: 'vouchers/create',
    reply: { status: 5000, success: false, message: '稍后再试' },
  })
  expect(await done()).toEqual(['是否确认采购成功?', true, '正在采购'])
  expect([overlay.toast, page.hasUnsavedChanges, (await desk.getRequests('finishHandle')).length]).toEqual([
    '稍后再试',
    true,
    0,
  ])
  expect(await done()).toEqual(['是否确认采购成功?', true, '采购完成'])
  expect([(await getSaveRequests()).length, page.readonly, page.hasUnsavedChanges]).toEqual([2, true, false])
  overlay.toast = ''
  expect([page.handleCode(page.tableData[0]!.no!), overlay.toast, dialogs.length]).toEqual([true, '采购完成', 0])
})

test('a scanned code waits until the work has started; a user who cancels the wait can only read until then', async () => {
  await desk.sendCommand('on', { path: 'startHandle', delay: 300, times: 2 })
  const page = await openNewTask({ handleState: 'NO' })
  expect([page.handleCode(page.tableData[0]!.no!), dialogs.length]).toEqual([true, 0])
  await waitForDialog(ControlGood)
  expect(page.workState.label).toBe('正在采购')
  dialogs[0]!.close()

  const impatient = await openNewTask({ handleState: 'NO' })
  overlay.spinners[0]!.cancel!()
  await vi.waitFor(() => expect([overlay.spinners, impatient.workState.isChanging]).toEqual([[], false]))
  expect([impatient.handleCode(impatient.tableData[0]!.no!), overlay.toast, dialogs.length]).toEqual([
    true,
    '未采购',
    0,
  ])
  await vi.waitFor(() => expect(impatient.workState.canWorkOnTask).toBe(true))
})

test('if the request to start a task was lost, the task can still be finished, unless a colleague has changed it', async () => {
  await desk.sendCommand('on', { path: 'startHandle', refuse: true, times: 2 })
  const pages = [await openNewTask({ handleState: 'NO' }), await openNewTask({ handleState: 'NO' })] as const
  await vi.waitFor(async () => expect(await desk.getRequests('startHandle')).toHaveLength(2))
  const other = await openTask(pages[1].selectId)
  await vi.waitFor(() => expect(other.workState.canWorkOnTask).toBe(true))
  await enterLine(other, other.tableData[0]!, { unitCount: '2' })
  await save(other)

  const [asked, isDone] = await Promise.all([answerQuestion(true), pages[0].workState.changeTaskState('FINISH')])
  expect([asked, isDone, pages[0].workState.label]).toEqual(['是否确认采购成功?', true, '采购完成'])
  const seen = pages[1].workState.changeTaskState('FINISH')
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([asked, '单据在上次保存后有变动'])
  await seen
  expect([pages[1].tableData[0]!.unitCount, pages[1].workState.label]).toEqual(['2', '正在采购'])
})

test("a save asks before it overwrites a colleague's changes; finishing the work shows them first", async () => {
  const page = await openNewTask({ handleState: 'FINISH' })
  await desk.sendCommand('on', { path: '/update', delay: 1000 })
  await Promise.all([page.workState.changeTaskState('PICKING'), answerQuestion(true)])
  const changes = async (unitCount: string) => {
    const other = await openTask(page.selectId)
    await enterLine(other, other.tableData[1]!, { unitCount })
    await save(other)
  }
  await changes('3')
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  const saved = page.saveOrder(SAVE)
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([CHANGED, '是否确认保存?'])
  await saved

  await changes('4')
  const finished = page.workState.changeTaskState('FINISH')
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([
    '是否确认采购成功?',
    '单据在上次保存后有变动',
  ])
  await finished
  expect([page.tableData[1]!.unitCount, page.workState.label]).toEqual(['4', '正在采购'])
  await Promise.all([page.workState.changeTaskState('FINISH'), answerQuestion(true)])
  expect(page.workState.label).toBe('采购完成')
})

test('a task that a colleague has finished can be resumed with the unsaved changes', async () => {
  const page = await openNewTask()
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  const reply = { content: { voucher: { handleState: { key: 'NO', text: '未采购' } } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.hasUnsavedChanges]).toEqual(['单据未采购', true])

  await $http.post(`voucher/purchaseTaskVouchers/${page.selectId}/finishHandle`)
  await page.saveOrder(SAVE)
  expect([page.workState.label, page.hasUnsavedChanges, page.getFooterButtons()]).toEqual(['采购完成', true, []])
  expect([overlay.toast, (await getSaveRequests()).length]).toEqual(['单据采购完成', 0])

  await desk.sendCommand('on', { path: 'startHandle', reply: { status: 5000, success: false, message: '任务已入库' } })
  const again = async () => {
    const moved = page.workState.changeTaskState('PICKING')
    await answerQuestion(true)
    return moved
  }
  expect([await again(), page.tableData[0]!.unitCount, page.hasUnsavedChanges]).toEqual([false, '2', true])
  expect([await again(), page.tableData[0]!.unitCount, page.hasUnsavedChanges]).toEqual([true, '2', true])
  await save(page)
  expect(page.hasUnsavedChanges).toBe(false)

  // a user without unsaved changes sees those of the colleague
  const other = await openTask(page.selectId)
  await enterLine(other, other.tableData[0]!, { unitCount: '5' })
  await save(other)
  await $http.post(`voucher/purchaseTaskVouchers/${page.selectId}/finishHandle`)
  await Promise.all([page.workState.changeTaskState('FINISH'), answerQuestion(true)])
  expect([page.workState.label, overlay.toast, page.tableData[0]!.unitCount]).toEqual(['采购完成', '单据采购完成', '5'])
})

test('a draft is restored when the user resumes a task that a colleague has finished in the meantime', async () => {
  await reloadDrafts()
  const { id } = await makeTask()
  const open = async () => {
    const screen = openScreen('/pages/delivery/procurementTasks/add', { id })
    const page = createEditor(PurchaseTask, screen, tasks)
    page.startSavingDrafts()
    await page.init()
    return { page, screen }
  }
  const { page, screen } = await open()
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  await vi.waitFor(() => expect(getEditorDrafts(screen.path)).toHaveLength(1))
  for (const tell of screen.onLeave) tell()
  await $http.post(`voucher/purchaseTaskVouchers/${id}/finishHandle`)
  // meanwhile, the head office has also chosen another warehouse
  const reply = { content: { voucher: { warehouseId: '1012', warehouseName: '新仓' } } }
  await desk.sendCommand('on', { path: `${id}/update`, reply, merge: true, times: 9 })

  const { page: again } = await open()
  expect([again.workState.label, again.workState.canChangeTaskState, again.showsReadOnlyDraft]).toEqual([
    '采购完成',
    true,
    false,
  ])
  expect((await Promise.all([answerQuestion(true), again.workState.changeTaskState('PICKING')]))[1]).toBe(true)
  await vi.waitFor(() => expect(again.tableData[0]!.unitCount).toBe('2'))
  await save(again)
  const saved = await getSaveRequests()
  expect([again.hasUnsavedChanges, saved.map(({ body }) => body.voucher.warehouseId)]).toEqual([false, ['1012']])
})

test.each([
  ['单据采购入库', { content: { voucher: { handleState: { key: 'STORE_IN', text: '采购入库' } } } }],
  ['单据无法打开', { status: 5000, success: false }],
])('%s: unsaved changes of a task that cannot be resumed stay readable', async (fate, reply) => {
  const page = await openNewTask()
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  await desk.sendCommand('on', { path: '/update', reply, merge: true })
  expect((await Promise.all([answerQuestion(true), page.saveOrder(SAVE)]))[0]).toBe(`${fate}，未保存的内容仅供查看`)
  await page.toList()
  expect([page.tableData[0]!.unitCount, page.hasUnsavedChanges, dialogs.length]).toEqual(['2', true, 0])
})

test.each<GoodsLine>([
  { unitCount: '3' },
  { supplierId: '2002' },
  { remark: '次品' },
  { productTime: '2026-12-01' },
  { purchaseUnit: '3号筐' },
  { grossWeight: '12' },
])('a change that was saved from another phone is only overwritten after a question: %o', async change => {
  const page = await openNewTask()
  const other = await openTask(page.selectId)
  other.editGood(1, { ...other.tableData[1]!, ...change })
  await save(other)
  await enterLine(page, page.tableData[0]!, { unitCount: '2' })
  const again = async (goesOn: boolean) => {
    const saved = page.saveOrder(SAVE)
    expect(await answerQuestion(goesOn)).toBe(CHANGED)
    if (goesOn) await answerQuestion(true)
    await saved
    return [page.hasUnsavedChanges, (await getSaveRequests()).length]
  }
  expect([await again(false), await again(true)]).toEqual([
    [true, 1],
    [false, 2],
  ])
})

test('scanner and picker add each product only once; a line is only deleted after a question, and its deletion must be saved', async () => {
  const page = await openNewTask({ pickGroupId: '7' })
  expect([page.handleCode('nothing'), page.handleCode(page.tableData[0]!.no!)]).toEqual([false, true])
  const listed = await waitForDialog(ControlGood)
  expect((listed.props.popup as PurchaseTaskPopup).operation).toMatchObject({ type: 'edit', index: 0 })
  listed.close()
  // if the product is scanned again, typed keys must not replace the quantity from the first scan
  await vi.waitUntil(() => registerCodeUnlessRepeated(page.tableData[0]!.no!, { isScanned: true }))
  page.tableData = page.tableData.map(line => ({ ...line, count: 12, unitCount: 12 }))
  page.handleCode(page.tableData[0]!.no!)
  const again = await waitForDialog(ControlGood)
  expect((again.props.popup as PurchaseTaskPopup).operation.isRescan).toBe(true)
  again.close()

  const picking = page.selectGoods()
  const picker = await waitForDialog(SelectGoods)
  const { searchForm, submitChoice } = picker.props as {
    searchForm: object
    submitChoice: (row: GoodsLine) => Promise<boolean>
  }
  expect(searchForm).toMatchObject({ orgId: '101', warehouseId: '1011', returnSupplier: true, deliveryGroupId: '7' })
  const twice = submitChoice({ ...page.tableData[1]! })
  ;(await waitForDialog(ControlGood)).close()
  expect([await twice, dialogs.at(-1)?.component]).toEqual([false, SelectGoods])
  picker.close()
  await picking

  void page.scanGoods('100050')
  const popup = (await waitForDialog(ControlGood)).props.popup as PurchaseTaskPopup
  expect((await desk.getRequests('selectGoods')).at(-1)!.query).toMatchObject({
    keyword: '100050',
    deliveryGroupId: '7',
  })
  popup.setInitialValues()
  expect(popup.operation).toMatchObject({ type: 'add', index: NEW_LINE })
  expect(popup.getLineTexts().map(({ label }) => label)).not.toContain('建议采购数量')
  const pick = popup.getLineTexts().find(({ label }) => label === '供应商')!.openPicker!
  await Promise.all([pick(), answerDialog(SelectGoodsSupplier, { supplierId: '2001', supplierName: '海蓝' })])
  popup.getLineTexts().find(({ label }) => label === '备注')!.setText!('次品')
  await typeIntoField(popup, 'unitCount', '4')
  page.search = 'sdb'
  await popup.changeValue('enter')
  dialogs.at(-1)?.close()
  expect(page.tableData[2]).toMatchObject({ no: '100050', supplierId: '2001', supplierName: '海蓝', unitCount: '4' })
  expect(page.rows.length).toBe(3)

  await save(page)
  expect((await getSaveRequests()).at(-1)!.body.details[2]).toMatchObject({
    ...{ state: 'NORMAL', goodsType: 'NORMAL', sellWay: 'NORMAL', hasWeigh: 0, remark: '次品' },
  })
  const gone = page.describeRow(page.tableData[0]!).deleteOrReset!()
  expect(await answerQuestion(true)).toBe('是否确定要删除当前商品?')
  await gone
  expect([page.tableData.length, page.hasUnsavedChanges]).toEqual([2, true])
  void page.goBack()
  expect(await answerQuestion(false)).toBe('单据编辑后未保存，是否确认返回？')
})

test('the list shows the tasks of the signed-in buyer, also after another buyer has signed in', async () => {
  const page = new DocumentListMixin(openScreen('/pages/delivery/procurementTasks/index'), tasks)
  await vi.waitUntil(() => page.list.rows.length > 0)
  const buttons = (state: string) =>
    page.getRowButtons(page.list.rows.find(row => getEnumKey(row.handleState) === state)!).map(({ text }) => text)
  expect([buttons('FINISH'), buttons('STORE_IN')]).toEqual([['查看', '开始采购'], ['查看']])
  storage.setJson('info', { ...getUserInfo(), employeeId: '3002' })
  await page.search()
  const asked = (await desk.getRequests('voucher/vouchers')).filter(({ path }) => path === 'voucher/vouchers')
  expect(asked.map(({ query }) => [query.state, query.buyerId])).toEqual([
    ['AUDIT', '3001'],
    ['AUDIT', '3002'],
  ])
})

// ---- the acceptance ----

const openAcceptance = async (query = {}) => {
  const page = await openEditor<PurchaseAcceptance>('delivery/procurementTasksAccept', query)
  await page.init()
  return page
}
const findHeaderRow = (page: PurchaseAcceptance, label: string) => page.headerRows.find(one => one.label === label)!

const boughtApples = { ...apples, purchaseUnit: '筐', purchaseRatio: 10, grossWeight: 12.5, tareWeight: 2.5 }
const bought = { ...boughtApples, unitCount: 2, count: 20, unitPrice: 100, price: 10, amount: 200 }

test('several tasks can be accepted together; choosing others asks first if a quantity was entered', async () => {
  const [one, two] = [await makeTask({}, [bought]), await makeTask({}, [bought, biscuits])]
  const page = await openAcceptance()
  const choose = async (...tasks: object[]) => {
    const chosen = page.selectDkRow(findHeaderRow(page, '采购任务单'))
    const props = await answerDialog(SelectDocuments, tasks)
    return { props, chosen }
  }
  const of = ({ id, no }: Record<string, unknown>) => ({
    ...{ id, no, merchantId: '101', merchantName: '中心', warehouseId: '1011', warehouseName: '主仓' },
  })
  // the summary is used if it has content, whatever the status of the response
  await desk.sendCommand('on', { path: 'getPurchaseTaskVoucherSummaryDetail', reply: { status: 200 }, merge: true })
  await (await choose(of(one), of(two))).chosen
  expect(page.tableData).toMatchObject([
    { unitCount: 4, amount: 400, confirmUnitPrice: 100, confirmGrossWeight: 12.5, confirmTareWeight: 2.5 },
    { unitCount: 0 },
  ])
  expect(page.form).toMatchObject({ merchantId: '101', warehouseId: '1011' })
  const [{ query } = {}] = await desk.getRequests('getPurchaseTaskVoucherSummaryDetail')
  expect(query).toEqual({ orgId: '101', voucherIds: `${one.id},${two.id}` })
  expect([page.canDeleteLine(page.tableData[0]!), page.canDeleteLine(page.tableData[1]!)]).toEqual([false, true])
  expect(findHeaderRow(page, '采购任务单').getValue?.(page)).toBe(`${one.no}\n${two.no}`)

  await enterLine(page, page.tableData[0]!, { confirmUnitCount: '3' })
  expect(page.tableData[0]).toMatchObject({
    ...{ confirmAmount: '300.00', confirmCount: '30.00', confirmPrice: '10.0000' },
    ...{ confirmTotalGrossWeight: '37.50', confirmTotalTareWeight: '7.50', confirmTotalCount: '30.00' },
  })
  expect(page.totals.map(({ text }) => text)).toEqual(['3.000', '300.00'])
  expect(page.tableData.map(line => page.getLineColourClass(line))).toEqual(['', 'missing'])
  const same = await choose(of(two), of(one))
  await same.chosen
  expect(same.props).toMatchObject({
    query: { merchantId: '101', warehouseId: '1011', hasNoUse: true },
    allowsMultiple: true,
    fieldsToMatch: ['merchantId', 'warehouseId'],
  })
  // if the products can't be loaded, nothing changes
  await desk.sendCommand('on', { path: 'getPurchaseTaskVoucherSummaryDetail', refuse: true })
  await (await choose(of(one))).chosen
  expect([page.tableData.length, findHeaderRow(page, '采购任务单').getValue?.(page)]).toEqual([
    2,
    `${one.no}\n${two.no}`,
  ])
  const anew = await choose(of(one))
  await answerQuestion(false)
  await anew.chosen
  expect(page.tableData[0]!.confirmUnitCount).toBe('3')

  const { chosen } = await choose(of(one))
  await answerQuestion(true)
  await chosen
  expect([page.tableData.length, page.tableData[0]!.confirmUnitCount]).toEqual([1, undefined])
})

test('a task can be added to one that was chosen before, even if the picker no longer lists that one', async () => {
  const [one, two] = [await makeTask({}, [bought]), await makeTask({}, [biscuits])]
  const page = await openAcceptance()
  const place = { merchantId: '101', merchantName: '中心', warehouseId: '1014', warehouseName: '周转仓' }
  await Promise.all([
    page.selectDkRow(findHeaderRow(page, '采购任务单')),
    answerDialog(SelectDocuments, [{ ...one, ...place }]),
  ])
  expect(page.form.locationManage).toBe(2)
  await desk.sendCommand('on', { path: 'base/warehouses', reply: { status: 2000, content: { content: [] } } })
  const again = page.selectDkRow(findHeaderRow(page, '采购任务单'))
  const picker = await waitForDialog(SelectDocuments)
  picker.close([...(picker.props.chosen as object[]), { ...two, ...place }])
  await again
  expect([page.tableData.length, findHeaderRow(page, '采购任务单').getValue?.(page)]).toEqual([
    2,
    `${one.no}\n${two.no}`,
  ])
  expect(page.form).toMatchObject({ ...place, locationManage: 2 })
})

test('if prices are hidden, the accepted amount is calculated all the same', async () => {
  const { id, no } = await makeTask({}, [bought])
  const page = await openAcceptance()
  storage.setJson('info', { ...getUserInfo(), excludePrices: ['PURCHASE_PRICE'] })
  const chosen = page.selectDkRow(findHeaderRow(page, '采购任务单'))
  await answerDialog(SelectDocuments, [{ id, no, merchantId: '101', warehouseId: '1011', warehouseName: '主仓' }])
  await chosen
  const { line } = await enterLine(page, page.tableData[0]!, {
    confirmUnitCount: ['1', '12'],
    confirmGrossWeight: '10.5',
  })
  expect(line).toMatchObject({ confirmUnitPrice: 100, confirmAmount: '1200.00', confirmPrice: '12.5000' })
})

test.each<[GoodsLine, ...(readonly [TypedValues, GoodsLine])[]]>([
  [
    { unitCount: 480, unitPrice: 7.71, amount: 3700 },
    [{ confirmUnitCount: '480' }, { confirmUnitPrice: 7.7083, confirmAmount: '3700.00' }],
    [{ confirmUnitCount: '470' }, { confirmUnitPrice: 7.7083, confirmAmount: '3622.92' }],
    [{ confirmUnitCount: '480' }, { confirmAmount: '3700.00' }],
    [{ confirmAmount: '3600' }, { confirmUnitCount: '480', confirmUnitPrice: '7.5000' }],
    [{ confirmUnitCount: '480' }, { confirmAmount: '3600.00' }],
  ],
  [
    { unitCount: 7000, unitPrice: 0.01, amount: 100 },
    [{ confirmAmount: '100' }, { confirmUnitCount: '7000.00' }],
    [{ confirmUnitCount: '6999' }, { confirmAmount: '99.99' }],
  ],
  // the price stays if the amount differs from quantity × price only because it was rounded to cents
  [
    { ...weighed, purchaseUnit: '斤', purchaseRatio: 1, unitCount: 12.385, unitPrice: 4.125, amount: 51.09 },
    [{ confirmUnitCount: '12.385' }, { confirmUnitPrice: 4.125, confirmAmount: '51.09', confirmPrice: '4.1250' }],
  ],
  // the price also stays if the amount is the sum of two tasks, in each of which 4.125 was rounded to 4.13
  [
    { ...weighed, purchaseUnit: '斤', purchaseRatio: 1, unitCount: 2, unitPrice: 4.125, amount: 8.26 },
    [{ confirmUnitCount: '2' }, { confirmUnitPrice: 4.125, confirmAmount: '8.26', confirmPrice: '4.1250' }],
    [{ confirmUnitCount: '1' }, { confirmUnitPrice: 4.125, confirmAmount: '4.13' }],
  ],
  // a box of 24 pieces, from an older task with the number of pieces as `purchaseRatio`
  [
    { unit: '箱', ratio: 24, purchaseRatio: 24, unitCount: 3, unitPrice: 48, amount: 144 },
    [{ confirmUnitCount: '3' }, { confirmCount: '3.00', confirmTotalCount: '72.00', confirmPrice: '48.0000' }],
  ],
  // a weighed product that was bought by its own unit, with its packaging
  [
    { ...weighed, unit: 'kg', purchaseUnit: 'kg', purchaseRatio: 0.95, unitCount: 10, unitPrice: 3, amount: 30 },
    [{ confirmUnitCount: '10' }, { confirmCount: '9.50', confirmAmount: '30.00', confirmPrice: '3.1579' }],
  ],
  // two tasks with different prices
  [
    { unitCount: 4, unitPrice: 100, amount: 440 },
    [{ confirmUnitCount: '3' }, { confirmUnitPrice: 110, confirmAmount: '330.00' }],
    [{ confirmUnitPrice: '100' }, { confirmAmount: '300.00' }],
  ],
  // a product that no buyer has entered gets its expected price, unless the user types an amount of 0
  [
    { unitCount: 0, unitPrice: 0, price: 4.2, amount: 0 },
    [{ confirmUnitCount: '2' }, { confirmUnitPrice: 25.2, confirmAmount: '50.40', confirmPrice: '4.2000' }],
    [{ confirmAmount: '0' }, { confirmAmount: '0' }],
    [{ confirmUnitCount: '5' }, { confirmAmount: '0.00', confirmPrice: '0.0000' }],
  ],
  // the expected price also applies to weighed products, loose or in crates that are only weighed now, and to boxes with an unknown content
  ...[
    { unit: 'kg', purchaseUnit: 'kg', typed: {}, amount: '8.40' },
    { unit: 'kg', purchaseUnit: '斤', typed: {}, amount: '4.20' },
    { unit: 'kg', purchaseUnit: 'kg', typed: { confirmGrossWeight: '12', confirmTareWeight: '2' }, amount: '84.00' },
    { unit: 'kg', purchaseUnit: '筐', typed: {}, amount: '84.00', grossWeight: 12, tareWeight: 2 },
    { unit: 'kg', purchaseUnit: '筐', typed: { confirmGrossWeight: '12', confirmTareWeight: '2' }, amount: '84.00' },
    { unit: 'kg', purchaseUnit: '筐', typed: { confirmPurchaseRatio: '10' }, amount: '84.00' },
    { unit: '盒', purchaseUnit: '箱', typed: {}, amount: '8.40', hasWeigh: 0 },
  ].map(({ typed, amount, ...goods }): [GoodsLine, [TypedValues, GoodsLine]] => [
    { ...weighed, purchaseRatio: undefined, price: 4.2, ...goods },
    [
      { confirmUnitCount: '2', ...typed },
      { confirmAmount: amount, confirmPrice: '4.2000' },
    ],
  ]),
])('the accepted amount is in proportion to the paid amount: %o', async (line, ...steps) => {
  const { id, no } = await makeTask({}, [biscuits])
  const page = await openAcceptance()
  const content = [{ ...counted, ...line }]
  await desk.sendCommand('on', { path: 'getPurchaseTaskVoucherSummaryDetail', reply: { status: 2000, content } })
  const chosen = page.selectDkRow(findHeaderRow(page, '采购任务单'))
  await answerDialog(SelectDocuments, [{ id, no, merchantId: '101', warehouseId: '1011', warehouseName: '主仓' }])
  await chosen
  for (const [typed, result] of steps) {
    await enterLine(page, page.tableData[0]!, typed)
    expect(page.tableData[0]).toMatchObject(result)
  }
})

test('prices have their own number of decimals, whatever is set for quantities', async () => {
  storage.setJson('info', { ...getUserInfo(), settings: { ORDER_COUNT_ACCURACY: '0', ORDER_PRICE_ACCURACY: '4' } })
  const item = { ...weighed, purchaseUnit: '斤', unitPrice: 0.0123, confirmUnitPrice: 0.0123, confirmAmount: 12.3 }
  const [task, acceptance] = [await openNewTask({}, {}, [biscuits]), await openAcceptance()]
  task.tableData = [item]
  acceptance.tableData = [item]
  const shown = [openLinePopup<PurchaseTaskPopup>(task, item), openLinePopup(acceptance, item)].flatMap(
    ({ visibleFields, goodMsg }) =>
      visibleFields.filter(({ priceKind }) => priceKind === 'line').map(({ key, format }) => format(goodMsg[key])),
  )
  expect(shown).toEqual(['0.0123', '0.00', '0.0123', '12.30'])
})

test('if Enter fails because the production date is missing, the quantity keeps the focus', async () => {
  const page = await openAcceptance()
  page.settingForm.voucherQualityPeriod = true
  const popup = openLinePopup(page, { ...weighed, confirmGrossWeight: 9, confirmPurchaseRatio: 9, qualityPeriod: 30 })
  await typeIntoField(popup, 'confirmUnitCount', '2', 'enter')
  expect([overlay.toast, popup.focusKey]).toEqual(['请选择生产日期', 'confirmUnitCount'])
})

test('if a product has two lines, for two containers, a scan opens the one without a quantity', async () => {
  const page = await openAcceptance()
  const goods = { ...counted, goodsId: '1', goodsItemId: '1' }
  page.tableData = [
    { ...goods, count: 12, confirmUnitCount: 2 },
    { ...goods, purchaseUnit: '盒', count: 5 },
  ]
  page.hasEntry = false
  void page.scanGoods('1')
  const { operation } = (await waitForDialog(ControlGood)).props.popup as PurchaseTaskPopup
  expect(operation.index).toBe(1)
})

test('an acceptance sends its purchase tasks in the format of the server, and closes them when it is approved', async () => {
  const { id, no } = await makeTask({}, [bought, { ...biscuits, unitCount: 12, count: 12 }, apples])
  const choose = async () => {
    const page = await openAcceptance()
    const task = { id, no, merchantId: '101', warehouseId: '1011', warehouseName: '主仓' }
    await Promise.all([page.selectDkRow(findHeaderRow(page, '采购任务单')), answerDialog(SelectDocuments, [task])])
    return page
  }
  const [page, other] = [await choose(), await choose()]
  page.goAdd()
  expect([overlay.toast, page.hasEntry]).toEqual(['请选择经手人', true])
  await page.apply({ header: { purchaseId: '3001' } })
  page.goAdd()
  await enterLine(page, page.tableData[0]!, { confirmUnitCount: '2' })
  await page.saveOrder(SAVE)
  const { voucher } = (await getSaveRequests()).at(-1)!.body
  expect(voucher).toMatchObject({ platform: 'XCX', taskVouchers: [{ taskVoucherId: id, taskVoucherNo: no }] })
  expect(JSON.parse(voucher.orderInfos)).toEqual([{ id, no }])
  expect([
    findHeaderRow(page, '采购任务单').getValue?.(page),
    findHeaderRow(page, '采购任务单').isEnabled?.(page),
  ]).toEqual([no, false])

  // products without a quantity have to be confirmed, because they could never be accepted later
  await Promise.all([page.saveOrder(APPROVE), answerDialog(GoodsNoCount)])
  expect(page.state).toBe(SAVED)
  const audit = page.saveOrder(APPROVE)
  expect(await answerDialog(GoodsNoCount, true)).toMatchObject({ title: '验收', tableData: [{ goodsItemId: '1041' }] })
  await answerQuestion(true)
  await audit
  expect([page.state, (await openTask(id)).workState.label]).toEqual([READ_ONLY, ''])

  // a colleague who has chosen the same task learns at the first save that it is already accepted, and not only at the approval
  await other.apply({ header: { purchaseId: '3001' } })
  await desk.sendCommand('on', { path: `${id}/update`, refuse: true })
  await other.saveOrder(SAVE)
  expect([overlay.toast, other.selectId]).toEqual(['请求失败', ''])
  const question = `采购任务单【${no}】已验收，是否以未保存的内容继续?`
  expect(await Promise.all([answerQuestion(false), other.saveOrder(SAVE)])).toEqual([question, undefined])
  expect([other.selectId, other.hasUnsavedChanges]).toEqual(['', true])
  // a user who continues anyway is also warned if an earlier save got no response: there might be two documents
  await desk.sendCommand('on', { path: 'vouchers/create', method: 'POST', drop: true })
  await Promise.all([answerQuestion(true), other.saveOrder(SAVE)])
  const again = other.saveOrder(SAVE)
  expect([await answerQuestion(true), await answerQuestion(false)]).toEqual([
    question,
    expect.stringContaining('未收到保存结果'),
  ])
  await again
})

test.each<[string, GoodsLine, TypedValues, GoodsLine]>([
  [
    'the quantity is calculated from amount and price',
    { confirmUnitPrice: 20 },
    { confirmAmount: ['1', '10', '100'] },
    { confirmUnitCount: '5.00' },
  ],
  [
    'a price that is typed after the amount changes the quantity; a quantity that is typed then changes the amount',
    { confirmUnitPrice: 20 },
    { confirmAmount: '100', confirmUnitPrice: '25', confirmUnitCount: '6' },
    { confirmAmount: '150.00', confirmUnitPrice: '25' },
  ],
  ...[
    { confirmUnitCount: '9', confirmAmount: '400' },
    { confirmAmount: '400', confirmUnitCount: '9' },
  ].map((typed): [string, GoodsLine, TypedValues, GoodsLine] => [
    `the price is calculated from quantity and amount, typed in the order ${Object.keys(typed)}`,
    { confirmUnitCount: 1, confirmUnitPrice: 68, confirmAmount: 68 },
    typed,
    { ...typed, confirmUnitPrice: '44.4444' },
  ]),
  [
    'a missing price is calculated from the amount',
    { confirmUnitCount: 4 },
    { confirmAmount: ['1', '10', '100'] },
    { confirmUnitCount: 4, confirmUnitPrice: '25.0000' },
  ],
  [
    'typing the old amount again keeps the quantity',
    { confirmUnitCount: 300, confirmUnitPrice: 3.33, confirmAmount: 1000 },
    { confirmAmount: ['1', '1000'] },
    { confirmUnitCount: 300 },
  ],
  [
    'the amount is calculated from quantity and price',
    { confirmUnitCount: 4 },
    { confirmUnitPrice: '20' },
    { confirmAmount: '80.00', confirmPrice: '20.0000' },
  ],
  [
    'a gross weight can be below the tare while it is being typed',
    { ...{ hasWeigh: 1, confirmUnitCount: 2, confirmGrossWeight: 9, confirmTareWeight: 2.5 }, confirmAmount: 40 },
    { confirmGrossWeight: ['1', '12', '12.5'] },
    { confirmPurchaseRatio: '10.00', confirmCount: '20.00', confirmPrice: '2.0000', confirmAmount: 40 },
  ],
  [
    'a cleared quantity becomes 0 if there was none before',
    { confirmUnitPrice: 20 },
    { confirmUnitCount: '' },
    { confirmUnitCount: 0 },
  ],
  [
    'missing total weights are calculated when the popup opens',
    { hasWeigh: 1, confirmUnitCount: 3, confirmGrossWeight: 22, confirmTareWeight: 2, confirmPurchaseRatio: 20 },
    {},
    { confirmTotalGrossWeight: '66.00', confirmTotalTareWeight: '6.00' },
  ],
  [
    'a product without a purchase unit is accepted by its own unit',
    { ratio: 0, confirmPurchaseRatio: undefined },
    { confirmUnitCount: '5' },
    { confirmCount: '5.00', confirmTotalCount: '5.00' },
  ],
  [
    'a box contains what the buyer has entered',
    { unit: '盒', purchaseUnit: '箱', purchaseRatio: 6, confirmPurchaseRatio: '0.0000' },
    { confirmUnitCount: '5' },
    { confirmCount: '30.00' },
  ],
  [
    'crates without a weight have no content',
    { hasWeigh: 1, unit: 'kg', purchaseUnit: '旧纸箱', confirmPurchaseRatio: undefined },
    { confirmUnitCount: '5' },
    { confirmCount: '0.00' },
  ],
])('the popup of an acceptance: %s', async (_, line, typed, result) => {
  const page = await openAcceptance()
  const item = { name: '苹果', no: '2', ratio: 1, confirmPurchaseRatio: 1, ...line }
  page.tableData = [item]
  expect((await enterLine(page, item, typed)).line).toMatchObject(result)
})

test('if an acceptance has no purchase tasks, its lines can be deleted', async () => {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_PURCHASE_CONFIRM_TASK',
    voucher: { merchantId: '101', warehouseId: '1011' },
    details: [{ ...bought, purchaseCount: 20 }],
  })
  const page = await openAcceptance({ id })
  expect([page.canDeleteLine(page.tableData[0]!), findHeaderRow(page, '采购任务单').getValue?.(page)]).toEqual([
    true,
    '',
  ])
})

test('another organisation or warehouse removes the purchase tasks and their lines, after a question', async () => {
  const { id, no } = await makeTask({}, [bought])
  const page = await openAcceptance()
  const choose = async () => {
    const chosen = page.selectDkRow(findHeaderRow(page, '采购任务单'))
    await answerDialog(SelectDocuments, [{ id, no, merchantId: '101', warehouseId: '1011', warehouseName: '主仓' }])
    await chosen
  }
  await choose()
  const store = page.selectDkRow(findHeaderRow(page, '采购仓库'))
  await answerDialog(SelectWarehouse, { id: '1012', name: '冷库' })
  expect(await answerQuestion(true)).toBe('切换仓库会清空单据明细以及所选择的单据，是否确认切换？')
  await store
  expect([page.tableData.length, page.form.purchaseTaskVouchers, page.form.warehouseId]).toEqual([0, '', '1012'])
  await choose()
  const other = page.selectDkRow(findHeaderRow(page, '采购机构'))
  await answerDialog(SelectMerchant, { id: '102', name: '北区中心' })
  expect(await answerQuestion(true)).toBe('切换组织机构会清空单据明细，是否确认切换？')
  await other
  expect([page.tableData.length, page.form.purchaseTaskVouchers, page.form.warehouseId]).toEqual([0, '', ''])
})
