import { expect, test, vi } from 'vitest'
import { APPROVE, type GoodsLine, READ_ONLY, SAVE, type VoucherHeader } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectMerchant } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  pressKeys,
  type TypedValues,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'

const desk = useStandInServer()

const header = {
  merchantId: '111',
  warehouseId: '1111',
  orderTime: '2026-12-01',
  purchaseId: '1',
  subReason: '人工盘点',
}
const biscuit: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', ratio: 12, stockCost: 2.5 }

const editor = (family: string) => openEditor(`stockManagament/${family}`)

/** Enters a line. If `goods` has a quantity, edits it as a line of the document. Returns undefined if the line isn't accepted. */
async function enter(
  page: DocumentEditMixin,
  goods: GoodsLine,
  ...steps: TypedValues[]
): Promise<GoodsLine | undefined> {
  if (goods.count) page.tableData = [goods]
  const { stored, line } = await enterLine(page, page.tableData.find(line => line.count) ?? goods, ...steps)
  return stored ? line : undefined
}

test.each<{ what: string; family?: string; steps: TypedValues[]; expectedLine: GoodsLine }>([
  {
    what: 'surplus: both fields for the quantity in base units are calculated',
    steps: [{ count: '3' }],
    expectedLine: { adjustCount: '36.0000', stockCount: '36.0000', amount: '7.50' },
  },
  {
    what: 'a typed price keeps its decimals',
    steps: [{ count: '3', price: '1.2346' }],
    expectedLine: { price: '1.2346', amount: '3.70' },
  },
  {
    what: 'the quantity is calculated from typed base units',
    steps: [{ adjustCount: '18' }],
    expectedLine: { count: '1.5', amount: '3.75' },
  },
  {
    what: 'typed base units stay as they are',
    steps: [{ adjustCount: '10' }],
    expectedLine: { count: '0.8333', stockCount: '10.0000' },
  },
  {
    what: 'typed base units stay if a price is typed after them',
    steps: [{ adjustCount: '10', price: '6' }],
    expectedLine: { stockCount: '10.0000' },
  },
  {
    what: 'the old quantity returns if the field is left empty',
    steps: [{ count: '4', price: [] }, { count: '' }],
    expectedLine: { count: '4', amount: '10.00' },
  },
  {
    what: 'opening stock: the price is calculated from the amount',
    family: 'initializationOrders',
    steps: [{ count: '4', amount: '8' }],
    expectedLine: { price: '2.0000', totalCount: '48.0000' },
  },
])('$what', async ({ family = 'overflows', steps, expectedLine }) => {
  expect(await enter(await editor(family), biscuit, ...steps)).toMatchObject(expectedLine)
})

test('the first key replaces the value of a field that gets the focus, is tapped again or was rejected', async () => {
  const popup = (await editor('receiveOut')).control({ item: { ...biscuit, count: '9' }, type: 'edit', index: 0 })
  popup.focusInitialField()
  await pressKeys(popup, '12')
  expect(popup.goodMsg.count).toBe('12')
  await typeIntoField(popup, 'count')
  await pressKeys(popup, '0')
  await popup.changeValue('enter')
  await pressKeys(popup, '5')
  expect([popup.goodMsg.count, overlay.toast]).toEqual(['5', '领用数量不能为0!'])
})

test('a line that is opened again keeps its price; missing base units are calculated', async () => {
  const stored = { ...biscuit, count: '2', price: '3.1', amount: '6.20', batchNo: 'P1' }
  expect(openLinePopup(await editor('otherOut'), { ...stored, adjustCount: 0 }).goodMsg.adjustCount).toBe('24.0000')
  const opening = { ...stored, totalCount: '0.0000' }
  expect(openLinePopup(await editor('initializationOrders'), opening).goodMsg.totalCount).toBe('24.0000')
  expect(await enter(await editor('otherOut'), stored)).toMatchObject({ price: '3.1000', amount: '6.20' })
})

test('opening stock keeps a price of 0', async () => {
  const free = { ...biscuit, count: '2', price: 0, amount: 0 }
  expect(await enter(await editor('initializationOrders'), free, { count: '3' })).toMatchObject({
    price: 0,
    amount: '0.00',
  })
})

test("opening stock belongs to the document's warehouse, even if the product is found in another one", async () => {
  const page = await editor('initializationOrders')
  await page.init()
  const place = { warehouseId: '1114', warehouseName: '周转仓' }
  await page.apply({ header: { ...header, ...place } })
  page.hasEntry = false
  void page.scanGoods('100003')
  const { popup } = (await waitForDialog(ControlGood)).props as { popup: LinePopup }
  expect(popup.goodMsg).toMatchObject({ name: expect.stringMatching(/./), ...place, locationId: '' })
})

test('opening stock of products with a shelf life requires a quantity and a production date', async () => {
  const page = await editor('initializationOrders')
  page.settingForm = { voucherQualityPeriod: true }
  const goods = { ...biscuit, qualityPeriod: 90 }
  expect([await enter(page, goods), overlay.toast]).toEqual([undefined, '期初库存不能小于等于0'])
  expect([await enter(page, goods, { count: '1' }), overlay.toast]).toEqual([undefined, '请选择生产日期'])
  expect(await enter(page, biscuit)).toMatchObject({ count: 0 })
})

test('choosing another organisation clears lines, warehouse and employee, but opening stock keeps the employee', async () => {
  for (const [family, handler] of [
    ['overflows', ''],
    ['initializationOrders', '1'],
  ] as const) {
    const page = await editor(family)
    await page.init()
    await page.apply({ header, lines: [biscuit] })
    const [organisation] = page.headerRows
    const choose = (id: string) => [page.selectDkRow(organisation as HeaderRow), answerDialog(SelectMerchant, { id })]
    await Promise.all(choose('111'))
    // choosing the same organisation again changes nothing
    expect([page.tableData.length, page.form.warehouseId]).toEqual([1, '1111'])
    await Promise.all([...choose('112'), answerQuestion(true)])
    expect([page.tableData.length, page.form.warehouseId, page.form.purchaseId]).toEqual([0, '', handler])
  }
})

const cold = { hasBatch: true, warehouseBatchOutWay: 'XJXC' }
const batch = { batchNo: 'P1', batchStockCount: '9', count: '10' }
test.each<{ what: string; family: string; way: string; more?: VoucherHeader; line: GoodsLine; errorMessage: string }>([
  {
    what: 'no quantity',
    family: 'otherOut',
    way: 'CK',
    line: { count: '0' },
    errorMessage: '商品[饼干],出库数量不能小于0',
  },
  {
    what: 'no quantity',
    family: 'receiveOut',
    way: 'CK',
    line: { count: '0' },
    errorMessage: '商品[饼干],领用数量不能小于0',
  },
  {
    what: 'no batch, required by the settings',
    family: 'receiveOut',
    way: 'BO',
    more: cold,
    line: { count: '1' },
    errorMessage: '商品[饼干],未选择批次号',
  },
  {
    what: 'no batch, required by the warehouse',
    family: 'otherOut',
    way: 'CK',
    more: { ...cold, warehouseBatchOutWay: 'BO' },
    line: { count: '1' },
    errorMessage: '商品[饼干],未选择批次号',
  },
  {
    what: 'no batch, required by the document',
    family: 'breakageOut',
    way: 'XZ',
    more: { ...cold, batchOut: 'BO' },
    line: { count: '1' },
    errorMessage: '商品[饼干],未选择批次号',
  },
  {
    what: 'more than the batch contains',
    family: 'otherOut',
    way: 'BO',
    more: cold,
    line: batch,
    errorMessage: '商品[饼干],退出库量不能大于批次库存量',
  },
  {
    what: 'more than the batch contains, with a shelf life',
    family: 'breakageOut',
    way: 'BO',
    more: cold,
    line: { ...batch, qualityPeriod: 5 },
    errorMessage: '商品[饼干],报损货量不能大于批次库存量',
  },
  {
    what: 'more than the batch contains, with a shelf life',
    family: 'receiveOut',
    way: 'BO',
    more: cold,
    line: { ...batch, qualityPeriod: 5 },
    errorMessage: '商品[饼干],领用量不能大于批次库存量',
  },
])(
  'a save fails because of a line: $what ($family)',
  async ({ family, way: settingBatchOut, more, line, errorMessage }) => {
    const page = await editor(family)
    await page.init()
    await page.apply({
      settings: { settingBatchOut },
      header: { ...header, ...more },
      lines: [{ ...biscuit, ...line }],
    })
    await page.saveOrder(SAVE)
    expect([overlay.toast, page.selectId]).toEqual([errorMessage, ''])
  },
)

test("a document that follows its warehouse is saved with the warehouse's batch method", async () => {
  const page = await editor('breakageOut')
  await page.init()
  const lines = [{ ...biscuit, count: '1' }]
  await page.apply({ header: { ...header, ...cold, batchOut: 'CK' }, lines })
  await page.saveOrder(SAVE)
  await page.apply({ header: { batchOut: 'BO' }, lines: [{ ...biscuit, ...batch }] })
  await page.saveOrder(SAVE)
  const saves = (await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST')
  expect(saves.map(request => request.body.voucher.batchOutWay)).toEqual(['XJXC', 'BO'])
  expect(page.form.batchOut).toBe('BO')
})

test('the user can only update the default prices after an approval by a server task, and is asked again after a failure', async () => {
  await desk.sendCommand('settings', {
    voucherType: 'SL_BAO_SUN_OUT',
    settings: { storeInOrderChangePurchasePrice: 'true' },
  })
  for (const byTask of [false, true]) {
    const page = await editor('breakageOut')
    await page.init()
    await page.apply({ header, lines: [{ ...biscuit, count: '1' }] })
    await page.saveOrder(SAVE)
    if (byTask) await desk.sendCommand('task', { polls: 0, code: 2, on: 'audit' })
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    expect(page.state).toBe(READ_ONLY)
    if (!byTask) continue
    const path = 'saveAuditOrderByStoreIn'
    await desk.sendCommand('on', { path, reply: { status: 5000, message: '系统繁忙' } })
    await desk.sendCommand('on', { path, drop: true })
    for (const sent of [0, 1, 2]) {
      expect(await answerQuestion(sent < 2)).toContain('调整为默认进货价')
      await vi.waitFor(async () => expect(await desk.getRequests(path)).toHaveLength(Math.min(sent + 1, 2)))
    }
    expect(dialogs).toEqual([])
  }
})

test.each<[string, GoodsLine]>([
  ['overflows', { count: '3', price: 2.5, amount: 7.5, adjustCount: 36, stockCount: 36 }],
  ['otherOut', { count: '3', price: 2.5, amount: 7.5, adjustCount: 36 }],
  ['otherIn', { count: '3', price: '2.5000', amount: '7.50', adjustCount: '36.0000' }],
])('calculated fields are sent in the format that the server expects: %s', async (family, sent) => {
  const page = await editor(family)
  await page.init()
  await page.apply({ header })
  await enter(page, biscuit, { count: '3' })
  await page.saveOrder(SAVE)
  const saved = (await desk.getRequests('vouchers/create')).find(request => request.method === 'POST')
  expect(saved?.body.details).toMatchObject([sent])
})
