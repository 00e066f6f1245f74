import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { type GoodsLine, NEW_LINE, SAVE, SAVED, type VoucherHeader } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectGoods, SelectWarehouse } from '@/select-model'
import { answerDialog, answerQuestion, enterLine, openEditor, useStandInServer, waitForDialog } from '@/testing/desk'
import type ProductProcessing from './add'
import type { MaterialPopup } from './controlGood'

const desk = useStandInServer()

const header: VoucherHeader = {
  ...{ merchantId: '111', warehouseId: '1111', warehouseName: '门店仓', locationManage: 0, hasBatch: false },
  ...{ goodsId: '1159', goodsCount: '20', purchaseId: '3001' },
}
const biscuit: GoodsLine = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: 'G1', name: '饼干', stockCost: 9 },
  ...{ warehouseId: '1111', warehouseName: '门店仓' },
}
const cold = { id: '1113', no: '0001-3', name: '冷藏仓', locationManage: 0, hasBatch: true, batchOutWay: { key: 'BO' } }
const moving = { ...cold, id: '1114', no: '0001-4', name: '周转仓', locationManage: 2 }

async function createFilledDocument(lines: GoodsLine[] = [], id = ''): Promise<ProductProcessing> {
  const page = await openEditor<ProductProcessing>('stockManagament/processOrders', { id })
  await page.init()
  if (!id) await page.apply({ header, lines })
  return page
}

/** Opens the popup of a line, or of a new product if the index is -1. */
async function openPopup(page: ProductProcessing, item: GoodsLine, index = 0): Promise<MaterialPopup> {
  void page.toControl({ item, type: 'edit', index })
  const { popup } = (await waitForDialog(ControlGood)).props as unknown as { popup: MaterialPopup }
  popup.setInitialValues()
  return popup
}

test.each<{ what: string; line: GoodsLine; count?: string[]; expectedLine: GoodsLine }>([
  {
    what: 'the price is calculated from a stored amount',
    line: { count: '5', price: '3.9', amount: 20 },
    expectedLine: { price: '4.0000' },
  },
  {
    what: 'a missing price is calculated from a stored amount',
    line: { count: '4', amount: 20, stockCost: 0 },
    count: ['5'],
    expectedLine: { count: '5', price: '5.0000' },
  },
  {
    what: 'a new quantity keeps the price',
    line: { count: '4', price: '5', amount: 20 },
    count: ['8'],
    expectedLine: { price: '5.0000', amount: '40.00' },
  },
  {
    what: 'the price is not rounded to cents',
    line: { stockCost: 0.0123 },
    count: ['1'],
    expectedLine: { price: '0.0123', amount: '0.01' },
  },
  {
    what: 'the old quantity returns if the field is left empty',
    line: { count: '4', price: '5' },
    count: ['', ''],
    expectedLine: { count: '4', price: '5.0000' },
  },
])('$what', async ({ line, count = [], expectedLine }) => {
  const page = await createFilledDocument([{ ...biscuit, ...line }])
  await enterLine(page, page.tableData[0]!, { count })
  expect(page.tableData).toMatchObject([expectedLine])
})

test('a scanned material without a warehouse is taken from the warehouse of the finished product', async () => {
  const page = await createFilledDocument()
  await page.apply({ header: { merchantId: '112', warehouseId: '1121', warehouseName: '后仓' } })
  page.goAdd()
  // for a product without a warehouse, some servers send the warehouse id 0
  const content = [{ goodsItemId: '1053', warehouseId: '0' }]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content } } })
  const scanned = page.scanGoods('2110129000008')
  const { popup } = (await waitForDialog(ControlGood)).props as unknown as { popup: MaterialPopup }
  expect(popup.goodMsg).toMatchObject({ warehouseId: '1121', warehouseName: '后仓' })
  dialogs[0]?.close()
  await scanned
})

test('the finished product and its quantity are required before materials are entered', async () => {
  const page = await createFilledDocument()
  await page.apply({ header: { goodsId: '' } })
  page.goAdd()
  expect([overlay.toast, page.hasEntry]).toEqual(['请选择成品商品', true])
  await page.apply({ header: { goodsId: '1159' } })
  await page.apply({ header: { goodsCount: '0' } })
  page.goAdd()
  expect([overlay.toast, page.hasEntry]).toEqual(['请输入成品数量', true])
})

test('another warehouse changes the cost of a material, and clears its batch and location', async () => {
  const stored = {
    ...biscuit,
    count: '4',
    price: '5',
    amount: 20,
    batchNo: 'P1',
    locationId: 'A1',
    productTime: '2026-12-01',
  }
  const page = await createFilledDocument([stored])
  const popup = await openPopup(page, stored)
  const [warehouse] = popup.getLineTexts()
  // the choice has no effect if the warehouse's stock and cost can't be loaded
  await desk.sendCommand('on', { path: 'selectGoods', refuse: true })
  await Promise.all([warehouse?.openPicker?.(), answerDialog(SelectWarehouse, cold)])
  expect(popup.goodMsg).toMatchObject({ warehouseName: '门店仓', price: '5', batchNo: 'P1', locationId: 'A1' })
  await desk.sendCommand('on', {
    path: 'selectGoods',
    delay: 200,
    reply: { success: true, content: [{ stockCount: 1, stockCost: 1 }] },
  })
  await desk.sendCommand('on', {
    path: 'selectGoods',
    reply: { success: true, content: [{ stockCount: 7, stockCost: 6 }] },
  })
  const late = warehouse?.openPicker?.()
  await answerDialog(SelectWarehouse, cold)
  await Promise.all([warehouse?.openPicker?.(), answerDialog(SelectWarehouse, moving)])
  await late
  expect(popup.goodMsg).toMatchObject({ warehouseName: '周转仓', warehouseNo: '0001-4', stockCount: 7, price: 6 })
  expect(popup.goodMsg).toMatchObject({ batchNo: '', locationId: '', productTime: '', locationManage: 2 })
  await popup.changeValue('enter')
  expect(overlay.toast).toBe('请选择批次号')
  expect([page.tableData[0], page.getWarehousesRequiringLocation(popup.goodMsg).length]).toEqual([stored, 1])

  // if the user returns to the old warehouse, the late response for another one changes nothing
  await desk.sendCommand('on', {
    path: 'selectGoods',
    delay: 200,
    reply: { success: true, content: [{ stockCost: 1 }] },
  })
  const unwanted = warehouse?.openPicker?.()
  await answerDialog(SelectWarehouse, cold)
  await Promise.all([warehouse?.openPicker?.(), answerDialog(SelectWarehouse, moving)])
  await unwanted
  expect(popup.goodMsg).toMatchObject({ warehouseName: '周转仓', price: 6 })

  // the amount is calculated from the new cost, and not the cost from the old amount
  const shelves = { ...cold, id: '1112', name: '货架仓', hasBatch: false }
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: [{ stockCost: 6 }] } })
  await Promise.all([warehouse?.openPicker?.(), answerDialog(SelectWarehouse, shelves)])
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ warehouseName: '货架仓', price: 6, amount: '24.00' }])
})

test('choosing another finished product clears the location, choosing the same one again does not', async () => {
  const page = await createFilledDocument()
  await page.apply({ header: { locationId: '7', locationName: 'A7' } })
  const choose = async (goodsId: string) => {
    const row = page.headerRows.find(({ label }) => label === '成品商品')!
    await Promise.all([page.selectDkRow(row), answerDialog(SelectGoods, { goodsId, name: '礼盒' })])
    return [page.form.goodsId, page.form.locationId, page.form.locationName]
  }
  expect([await choose('1159'), await choose('1160')]).toEqual([
    ['1159', '7', 'A7'],
    ['1160', '', ''],
  ])
})

test('the materials of a loaded document need a batch and location if their own warehouses require them', async () => {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_STOCK_GOODS_PROCESS',
    voucher: header,
    details: [
      { goodsItemId: '1043', count: 2, warehouseId: '1111', warehouseName: '门店仓' },
      { goodsItemId: '1044', count: 1, warehouseId: '1114', warehouseName: '周转仓' },
    ],
  })
  const page = await createFilledDocument([], id)
  expect(page.tableData.map(line => page.getLineNotes(line).length)).toEqual([0, 2])
  expect(page.headerRows.filter(row => row.isEnabled?.(page) === false).map(row => row.label)).toEqual([
    ...['组织机构', '成品仓库', '出库方式', '成品商品', '经手人'],
  ])
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe(`商品[${page.tableData[1]?.name}],未选择批次号`)

  const again = await createFilledDocument()
  again.restoreDraft(header, page.tableData, false)
  await vi.waitFor(() => expect(again.tableData.map(line => again.getLineNotes(line).length)).toEqual([0, 2]))
})

test('if a colleague changes the warehouse of a material, the new warehouse decides whether it needs a batch and location', async () => {
  const material = { goodsItemId: '1043', count: 2, warehouseId: '1111', warehouseName: '门店仓' }
  const voucherType = 'SL_STOCK_GOODS_PROCESS'
  const { id } = await desk.sendCommand('document', { voucherType, voucher: header, details: [material] })
  const page = await createFilledDocument([], id)
  const details = [{ ...page.tableData[0], warehouseId: '1114', warehouseName: '周转仓' }]
  await $http.postJSON('voucher/vouchers/create', { voucherType, voucher: page.form, details })
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect(page.tableData.map(line => page.getLineNotes(line).length)).toEqual([2])
})

test('a material can only be entered if its warehouse can be loaded', async () => {
  const page = await createFilledDocument()
  page.goAdd()
  const elsewhere = { ...biscuit, warehouseId: '1113', warehouseName: '冷藏仓' }
  await desk.sendCommand('on', { path: 'base/warehouses', reply: { status: 500, message: '服务器繁忙' } })
  await page.toControl({ item: elsewhere, type: 'add', index: NEW_LINE })
  expect([overlay.toast, dialogs.length]).toEqual(['服务器繁忙', 0])
  // the server may send ids as numbers
  const content = [{ id: 1113, name: '冷藏仓', hasBatch: true, batchOutWay: 'BO' }]
  await desk.sendCommand('on', { path: 'base/warehouses', reply: { status: 2000, content: { content } } })
  expect((await openPopup(page, elsewhere, NEW_LINE)).getLineTexts()).toHaveLength(3)
})

test('a save requires the finished quantity, and removes materials without a quantity after a question', async () => {
  const page = await createFilledDocument([biscuit, { ...biscuit, count: '' }, { ...biscuit, count: '2' }])
  await page.apply({ header: { goodsCount: '' } })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请输入成品数量')
  await page.apply({ header: { goodsCount: '20' } })
  const save = page.saveOrder(SAVE)
  const { title, tableData } = (await answerDialog(GoodsNoCount, true)) as { title: string; tableData: object[] }
  await save
  expect([title, tableData.length, page.state, page.totals]).toEqual([
    '扣除',
    2,
    SAVED,
    [{ label: '数量', text: '2.000' }],
  ])
})
