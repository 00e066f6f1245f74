import { beforeEach, expect, test } from 'vitest'
import { DateHelper } from '@/common/date-helper'
import { NO_DATE_RANGE } from '@/common/time-preset'
import { type GoodsLine, SAVE, type VoucherHeader } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import {
  SelectClientele,
  SelectDocuments,
  SelectGoods,
  SelectMerchant,
  SelectSalesmans,
  SelectWarehouse,
} from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import type { WholesaleEdit } from './wholesale-edit'

const desk = useStandInServer()

const header = { merchantId: '111', warehouseId: '1111', purchaseId: '3001' }
const sold = { goodsItemId: '1043', referPrice: 5, discount: 80, price: 4, amount: 40 }
/** Creates an approved document of a customer whose price plan has quantity tiers. */
const approved = (voucherType: string, voucher: VoucherHeader = {}, line: GoodsLine = {}) =>
  desk.sendCommand('document', {
    voucherType,
    voucher: { ...header, customerId: '5004', state: 'AUDIT', hasUsed: 2, ...voucher },
    details: [{ ...sold, count: 10, ...line }],
  })

async function open(folder: string, id = '') {
  const page = await openEditor<WholesaleEdit>(`wholeaseManagement/${folder}`, { id })
  await page.init()
  page.hasEntry = false
  return page
}
const choose = async (page: WholesaleEdit, label: string, picker: object, result: unknown) => {
  const picked = page.selectDkRow(page.headerRows.find(row => row.label === label)!)
  const props = await answerDialog(picker as never, result)
  return { picked, props }
}
const saves = async () =>
  (await desk.getRequests('vouchers/create')).filter(({ method }) => method === 'POST').map(({ body }) => body)

let orders: { id: string; no: string }[] = []
beforeEach(async () => {
  const order = 'SL_WHOLESALE_PURCHASE'
  const ordered = [
    { warehouseId: '1111', ...(await approved(order, {}, { locationId: '7' })) },
    { warehouseId: '1113', ...(await approved(order, { warehouseId: '1113' }, { goodsItemId: '1060' })) },
  ]
  orders = ordered as never
})

test('a sale takes over the lines, agreed prices, customer and warehouse of its orders', async () => {
  const page = await open('salesOrder')
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  expect(page.form).toMatchObject({
    ...{ customerId: '5004', customerName: '建设路饭店', customerNo: 'K0004', planId: '702', planName: '按量阶梯' },
    ...{ merchantId: '111', merchantName: '人民路店', merchantNo: '0001', salesmanId: '3304', salesmanName: '吴晓燕' },
    ...{ warehouseId: '1111', warehouseName: '门店仓', warehouseNo: '0001-1', hasBatch: false },
    purchaseVoucherIds: orders.map(({ id }) => id),
  })
  // the agreed price stays, although the price plan has quantity tiers
  await enterLine(page, page.tableData[0]!, { count: '3' })
  // the location is removed, because one of the orders is for another warehouse
  const bought = { purchaseCount: 10, count: '3', price: 4, amount: 12, locationId: '' }
  expect(page.tableData).toMatchObject([bought, { price: 4 }])

  Object.assign(page.form, { purchaseId: '3001' })
  await page.saveOrder(SAVE)
  const first = page.selectId
  expect(page.form).toMatchObject({ id: first, purchaseVoucherNos: orders.map(({ no }) => no) })
  await page.apply({ header: { salesmanId: '3302' } })
  // choosing the same orders again restores the deleted lines in the same sale
  for (const line of page.tableData) await page.deleteOne(line)
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  expect([page.selectId, page.form.id, page.tableData.length]).toEqual([first, first, 2])

  // choosing other orders starts a new sale, and the saved one stays as it is
  const orderFromServer = { purchaseOrderId: '7', purchaseOrderNo: 'PFD7' }
  Object.assign(page.form, orderFromServer)
  const { picked, props } = await choose(page, '订货单', SelectDocuments, orders.slice(0, 1))
  // the chosen orders may be older than the ones that a new sale lists
  expect(props).toMatchObject({ initialDateRange: NO_DATE_RANGE, listsAllChoices: true })
  expect(props.chosen).toEqual(orders.map(({ id, no }) => ({ id, no })))
  expect(props.query).toEqual({ merchantId: '111', customerId: '5004', state: 'AUDIT', hasUsed: 2 })
  await answerQuestion(true)
  await picked
  expect([page.selectId, page.form.id, page.form.no, page.tableData[0]?.locationId]).toEqual(['', '', '', '7'])
  expect([page.form.purchaseOrderId, page.form.purchaseOrderNo]).toEqual(['', ''])
  const lineRequest = (await desk.getRequests('getPurchaseDetailByIds')).at(-1)
  expect(lineRequest?.query).toEqual({ orderIds: orders[0]!.id, merchantId: '111', warehouseId: '1111' })
  // the customer is the same, so the chosen salesman stays
  expect(page.form.salesmanId).toBe('3302')
  await page.saveOrder(SAVE)
  await page.saveOrder(SAVE)
  const [, second, third] = await saves()
  expect([second.voucher.id, third.voucher.id === page.selectId, page.selectId === first]).toEqual(['', true, false])
})

test('choosing another customer removes the orders, after a question with the name of the customer', async () => {
  const page = await open('salesOrder')
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  const other = async (isConfirmed: boolean) => {
    const { picked } = await choose(page, '大客户', SelectClientele, { id: '5001', no: 'K0001', name: '人民路饭店' })
    expect(await answerQuestion(isConfirmed)).toBe('切换大客户为【人民路饭店】会清空所选择的单据，是否确认切换？')
    await picked
    return [page.form.customerId, page.form.purchaseVoucherIds?.length, page.tableData[0]?.purchaseCount]
  }
  expect(await other(false)).toEqual(['5004', 2, 10])
  expect(await other(true)).toEqual(['5001', 0, 0])
  // without orders, choosing another customer needs no question
  await (await choose(page, '大客户', SelectClientele, { id: '5004', no: 'K0004', name: '建设路饭店' })).picked
  expect([page.form.customerId, page.tableData[0]?.price]).toEqual(['5004', 4])
})

test('orders that can’t be loaded change nothing, and removing the chosen orders needs a confirmation', async () => {
  const page = await open('salesOrder')
  // an empty choice changes nothing if there were no orders before
  await (await choose(page, '订货单', SelectDocuments, [])).picked
  expect(page.hasUnsavedChanges).toBe(false)
  await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', reply: { status: 5000, message: '批发订单已使用' } })
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  expect([overlay.toast, page.form.customerId, page.tableData]).toEqual(['批发订单已使用', undefined, []])
  await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', reply: { status: 2000, content: { content: null } } })
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  expect([overlay.toast, page.form.customerId]).toEqual(['查询失败', undefined])
  // the same applies if the customer's salesman can't be loaded, because the previous customer's salesman would be wrong
  await desk.sendCommand('on', { path: 'fetchCustomerPlan', reply: { status: 5000, message: '稍后再试' } })
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  expect([overlay.toast, page.form.customerId, page.tableData]).toEqual(['稍后再试', undefined, []])
  await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', reply: { status: 200 }, merge: true })
  await (await choose(page, '订货单', SelectDocuments, orders)).picked
  for (const [isConfirmed, left] of [
    [false, 2],
    [true, 0],
  ] as const) {
    const { picked } = await choose(page, '订货单', SelectDocuments, [])
    const numbers = orders.map(({ no }) => no).join('、')
    expect(await answerQuestion(isConfirmed)).toBe(`将解除与订货单【${numbers}】的关联，商品明细会保留，是否继续?`)
    await picked
    expect([page.form.purchaseVoucherIds?.length, page.tableData.length]).toEqual([left, 2])
  }
  // choosing another warehouse or organisation also changes its number in the header
  const { picked } = await choose(page, '出货仓库', SelectWarehouse, { id: '1112', no: '0001-2', name: '货架仓' })
  await answerQuestion(true)
  await picked
  expect([page.form.warehouseId, page.form.warehouseNo]).toEqual(['1112', '0001-2'])
  const other = await choose(page, '批发机构', SelectMerchant, { id: '112', no: '0002', name: '滨江店' })
  await answerQuestion(true)
  await other.picked
  expect([page.form.merchantNo, page.form.warehouseNo]).toEqual(['0002', ''])
})

test.each<[string, string, VoucherHeader, GoodsLine[], number]>([
  [
    'that isn’t from the sale gets the tier price',
    'salesReturnOrder',
    { saleVoucherId: '7' },
    [{ ...sold, count: 10, saleCount: 10 }],
    5.7,
  ],
  ['in a return without a sale (id "0") gets the tier price', 'salesReturnOrder', { saleVoucherId: '0' }, [], 5.7],
  ['that may be from the sale keeps the agreed price', 'salesReturnOrder', { saleVoucherId: '7' }, [], 4],
  ['that may be from the order keeps the agreed price', 'salesOrder', { purchaseOrderId: '7' }, [], 4],
])('a saved line %s', async (_, folder, source, lines, price) => {
  const last = { ...sold, goodsItemId: '1060', wholesalePrice1: 6, count: 1, saleCount: 0, purchaseCount: null }
  const voucher = { ...header, ...source, customerId: '5004', state: 'NOAUDIT' }
  const voucherType = folder === 'salesOrder' ? 'SL_WHOLESALE_SALE' : 'SL_WHOLESALE_REFUND'
  const { id } = await desk.sendCommand('document', { voucherType, voucher, details: [...lines, last] })
  const page = await open(folder, id)
  await page.loadPricePlan('5004')
  await enterLine(page, page.tableData.at(-1)!, { count: '500' })
  expect(page.tableData.at(-1)).toMatchObject({ price })
})

test('a return takes over the batches and prices of its sale; choosing another customer removes the sale', async () => {
  const batch = { batchNo: 'P1', batchId: '9', batchStockCount: 2 }
  const plan = { planId: '702', planName: '按量阶梯' }
  const place = { merchantNo: '0001', warehouseId: '1113', warehouseNo: '0001-3' }
  const sale = await approved('SL_WHOLESALE_SALE', { ...place, ...plan, salesmanId: '3302' }, batch)
  const page = await open('salesReturnOrder')
  // a response with content is a success, whatever its status
  await desk.sendCommand('on', { path: `${sale.id}/update`, reply: { status: 200 }, merge: true })
  await (await choose(page, '销售单', SelectDocuments, [sale])).picked
  expect(page.form).toMatchObject({
    ...{ ...place, warehouseName: '冷藏仓', hasBatch: true, merchantId: '111', merchantName: '人民路店' },
    ...{ customerId: '5004', customerName: '建设路饭店', salesmanId: '3302', salesmanName: '林子涵' },
    ...{ saleVoucherId: sale.id, saleVoucherNo: sale.no, state: 'NOAUDIT', ...plan },
  })
  // the quantity can be higher than the sold quantity, and than the stock of the batch
  const { stored } = await enterLine(page, page.tableData[0]!, { count: '12' })
  expect([stored, page.tableData]).toMatchObject([true, [{ ...batch, count: '12', price: 4, amount: 48 }]])
  const [line] = page.tableData
  await enterLine(page, { ...line, batchNo: '' })
  Object.assign(page.form, { purchaseId: '3001' })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.tableData.length]).toEqual([`商品[${line!.name}],未选择批次号`, 2])
  await page.deleteOne(page.tableData[1]!)
  await page.saveOrder(SAVE)
  expect((await saves()).at(-1)).toMatchObject({
    voucher: { type: 'REFUND', saleVoucherId: sale.id },
    details: [batch],
  })

  const { picked } = await choose(page, '销售单', SelectDocuments, [await approved('SL_WHOLESALE_SALE')])
  expect(await answerQuestion(false)).toBe(`单据${page.form.no}会保留上次保存的内容，并另建新单据，是否继续?`)
  await picked
  const other = await choose(page, '大客户', SelectClientele, { id: '5001', no: 'K0001', name: '人民路饭店' })
  await answerQuestion(true)
  await other.picked
  const { saleVoucherId, saleVoucherNo } = page.form
  expect([saleVoucherId, saleVoucherNo, page.tableData[0]]).toMatchObject(['', '', { price: 4, saleCount: 0 }])
})

test('products can be returned to another warehouse, at the prices of their sale', async () => {
  const sale = await approved('SL_WHOLESALE_SALE', { warehouseId: '1113' }, { locationId: '7', batchNo: 'P1' })
  const page = await open('salesReturnOrder')
  await (await choose(page, '销售单', SelectDocuments, [sale])).picked
  const cold = { id: '1123', name: '冷藏仓', hasBatch: true, batchOutWay: { key: 'BO' } }
  // the user first declines, because they have tapped the wrong warehouse
  for (const isConfirmed of [false, true]) {
    expect([page.form.warehouseId, page.tableData[0]?.batchNo]).toEqual(['1113', 'P1'])
    const { picked } = await choose(page, '收货仓库', SelectWarehouse, cold)
    expect(await answerQuestion(isConfirmed)).toBe('切换仓库会清除已选择的批次，是否确认切换？')
    await picked
  }
  expect(page.form).toMatchObject({ warehouseId: '1123', saleVoucherId: sale.id })
  expect(page.tableData).toMatchObject([{ price: 4, count: 10, saleCount: 10, locationId: '', batchNo: '' }])
  // without a sale, choosing another warehouse clears the lines
  await page.apply({ header: page.createEmptySourceDocumentFields() })
  const { picked } = await choose(page, '收货仓库', SelectWarehouse, { id: '1112', name: '货架仓' })
  expect(await answerQuestion(true)).toBe('切换仓库会清空单据明细以及所选择的单据，是否确认切换？')
  await picked
  expect(page.tableData).toEqual([])
})

test.each(['orderForm', 'salesOrder'])(
  '%s: a free product stays free when another customer is chosen',
  async folder => {
    const page = await open(folder)
    const free = { ...sold, price: '0.0000', amount: 0, discount: 0, count: 10, wholesalePrice1: 6, salePrice: 9 }
    await page.apply({ header: { ...header, customerId: '5002' }, lines: [free] })
    // the customers' price plans: one kind of price for all products, quantity tiers, prices by brand, and no plan
    for (const id of ['5001', '5004', '5007', '5008']) {
      await (await choose(page, '大客户', SelectClientele, { id, no: id, name: '另一客户' })).picked
      expect(page.tableData).toMatchObject([{ price: '0.0000', discount: 0, amount: 0 }])
      await enterLine(page, page.tableData[0]!, { count: '500' }, { count: '10' })
      expect(page.tableData.map(({ price, amount }) => [Number(price), Number(amount)])).toEqual([[0, 0]])
    }
  },
)

test('another customer is only chosen for an order after a question, even if just one of the prices changes', async () => {
  const page = await open('orderForm')
  const free = { ...sold, price: 0, amount: 0, count: 1, wholesalePrice1: 6 }
  await page.apply({ header: { ...header, customerId: '5002' }, lines: [free, { ...free, price: 4, amount: 4 }] })
  const { picked } = await choose(page, '大客户', SelectClientele, { id: '5001', no: 'K0001', name: '人民路饭店' })
  expect(await answerQuestion(false)).toBe('切换大客户为【人民路饭店】会重新计算商品价格，是否确认切换？')
  await picked
})

test.each([
  ['salesOrder', '111'],
  ['salesReturnOrder', '100'],
])('%s: the user can choose from the salesmen of organisation %s', async (folder, merchantId) => {
  const page = await open(folder)
  await page.apply({ header: { ...header, orgId: '100' } })
  expect((await choose(page, '业务员', SelectSalesmans, undefined)).props).toMatchObject({ merchantId })
})

test('an order uses the customer’s prices from the catalogue, and updates them for another customer', async () => {
  const page = await open('orderForm')
  expect(page.form.validTime).toBe(new DateHelper().add(7, 'days').format())
  await page.apply({ header: { ...header, customerId: '5001', originNo: 'PFX1' } })
  void page.selectGoods()
  expect((await answerDialog(SelectGoods)).searchForm).toMatchObject({ customerId: '5001', warehouseId: '1111' })
  const scanned = page.scanGoods('100003')
  const { goodMsg: goods } = (await answerDialog(ControlGood)).popup as LinePopup
  await scanned
  expect(goods).toMatchObject({ price: 9.18, referPrice: 9.18, discount: 100, count: 0 })
  expect((await desk.getRequests('selectGoods')).at(-1)?.query).toMatchObject({ customerId: '5001', searchBar: 'true' })
  await enterLine(page, goods, { count: '12', amount: '100' })
  expect(page.tableData).toMatchObject([{ price: '8.3333', amount: 100 }])

  // a typed price is only replaced after a question
  for (const isConfirmed of [false, true]) {
    expect(page.tableData).toMatchObject([{ price: '8.3333', amount: 100 }])
    const { picked } = await choose(page, '大客户', SelectClientele, { id: '5004', no: 'K0004', name: '建设路饭店' })
    expect(await answerQuestion(isConfirmed)).toBe('切换大客户为【建设路饭店】会重新计算商品价格，是否确认切换？')
    await picked
  }
  expect(page.tableData).toMatchObject([{ referPrice: 8.7, price: 8.27, discount: 95.06, amount: 99.24 }])
  expect(page.form.originNo).toBe('')
  await page.saveOrder(SAVE)
  const { voucher, details } = (await saves())[0]
  expect([voucher.type, details[0].goodsName]).toEqual(['REFUND', goods.name])
  // a line keeps its price if the price plan has none
  await (await choose(page, '大客户', SelectClientele, { id: '5008', no: 'K0008', name: '没有方案' })).picked
  expect(page.tableData).toMatchObject([{ price: 8.27, amount: 99.24 }])
  // a line without a price doesn't count as free, so it gets the customer's price
  await page.apply({ lines: page.tableData.map(line => ({ ...line, price: null, amount: null }) as never) })
  const { picked } = await choose(page, '大客户', SelectClientele, { id: '5004', no: 'K0004', name: '建设路饭店' })
  await answerQuestion(true)
  await picked
  expect(page.tableData).toMatchObject([{ price: 8.27, amount: 99.24 }])

  // a reopened order keeps its prices until the user changes a quantity
  const again = await open('orderForm', page.selectId)
  expect(again.tableData).toMatchObject([{ price: 8.27 }])
  void again.operateGoods({ item: again.tableData[0]!, type: 'edit', index: 0 })
  const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
  await typeIntoField(popup, 'count', '3')
  expect(popup.goodMsg).toMatchObject({ referPrice: goods.wholesalePrice2, amount: '25.71' })
})
