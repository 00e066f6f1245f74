import { describe, expect, test } from 'vitest'
import { getUserInfo } from '@/common/session'
import { APPROVE, type GoodsLine, SAVE, SAVED, type VoucherHeader } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { getPaymentDate } from '@/rules/pay-date'
import { SelectBatch, SelectDocuments, SelectMerchant, SelectSupplier, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import type { SupplierDeliveryEdit } from './supplier-delivery-edit'

const desk = useStandInServer()

const header = {
  ...{ supplierId: '2001', centreId: '101', merchantId: '111', warehouseId: '1111' },
  ...{ purchaseId: '3001', paymentTime: '2026-12-01' },
}
const biscuit: GoodsLine = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', ratio: 12 },
  ...{ price: 3, purchasePrice: 2, newPurchasePrice: 2.5, stockCost: 0, deliveryPrice: 4.4444, activityPrice: 1 },
}

async function filled(family: 'requireSupplier' | 'refundSupplier', more: VoucherHeader = {}, lines: GoodsLine[] = []) {
  const page = await openEditor<SupplierDeliveryEdit>(`pagesDistribut/${family}`)
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines })
  return page
}

const choose = (page: SupplierDeliveryEdit, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label)!)

const saveBody = async () =>
  (await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST').at(-1)?.body

/** Creates an approved document for the store's cold storage warehouse. Its supplier, 2005, is paid on the 5th of the month. */
async function source(voucherType: string, details: GoodsLine[]) {
  const voucher = { supplierId: '2005', centreId: '101', merchantId: '111', warehouseId: '1113', state: 'AUDIT' }
  const { id, no } = await desk.sendCommand('document', { voucherType, voucher, details })
  return { ...voucher, id, no, merchantName: '人民路店', warehouseName: '冷藏仓', warehouseNo: '0001-3' }
}

describe('both amounts are calculated from the quantity, and rounded amounts don’t change the prices', () => {
  test.each([
    { family: 'requireSupplier', basis: 'STOCK_COST', started: { price: 2, oldPrice: 3 }, amount: 6 },
    { family: 'refundSupplier', basis: 'NEW_PURCHASE_PRICE', started: { price: 2.5 }, amount: 7.5 },
  ] as const)('$family, with prices from $basis', async ({ family, basis: supPriceSetting, started, amount }) => {
    const page = await filled(family)
    await page.apply({ settings: { supPriceSetting } })
    expect(openLinePopup(page, biscuit).goodMsg).toMatchObject(started)
    await enterLine(page, biscuit, { count: ['7', '3', ''] }) // after clearing the field, the old quantity of 0 returns
    expect(page.tableData).toMatchObject([{ count: 0, ...started }])

    await enterLine(page, page.tableData[0]!, { count: '3' })
    expect(page.totals.map(total => total.text)).toEqual(['3.000', '13.33'])
    await page.saveOrder(SAVE)
    const saved = { price: started.price, amount, deliveryPrice: 4.4444, deliveryAmount: 13.33, totalCount: 36 }
    expect((await saveBody()).details).toMatchObject([saved])

    storage.setJson('info', { ...getUserInfo(), excludePrices: ['PURCHASE_PRICE'] })
    expect(page.getColumnTexts(page.tableData[0]!)).toEqual({ left: '3.000', middle: '4.4444', right: '13.33' })
    storage.setJson('info', { ...getUserInfo(), excludePrices: ['DELIVERY_PRICE'] })
    expect(page.getColumnTexts(page.tableData[0]!)).toEqual({ left: '3.000', middle: '--', right: '--' })
  })
})

test('products that are added without a receipt start without an amount, even if the catalogue has one', async () => {
  const reply = { content: { voucher: { storeInVoucherId: '0' } } }
  await desk.sendCommand('on', { path: 'vouchers/create', reply, merge: true })
  const page = await filled('refundSupplier')
  expect(page.hasSourceDocument).toBe(false)
  const content = { content: [{ ...biscuit, deliveryAmount: 9 }] }
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content } })
  await page.addTestData()
  await enterLine(page, page.tableData[0]!, { count: '3' })
  expect(page.tableData).toMatchObject([{ deliveryPrice: 4.4444, deliveryAmount: '13.33' }])
})

describe('a delivery with an order', () => {
  async function ordered() {
    const order = await source('SL_SUPPLIER_DELIVER_PURCHASE', [{ goodsItemId: '1043', count: 10 }])
    const page = await filled('requireSupplier', {}, [{ ...biscuit, count: '1' }])
    const take = async () => {
      const picked = choose(page, '订货单')
      const { query } = await answerDialog(SelectDocuments, [order])
      expect(query).toMatchObject({ supplierId: page.form.supplierId, merchantId: '111' })
      return picked
    }
    return { page, order, take }
  }

  test('the order fills in header and lines, or changes nothing if it can’t be loaded', async () => {
    const { page, order, take } = await ordered()
    await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', reply: { status: 500, message: '订货单已入库' } })
    await take()
    expect([overlay.toast, page.form.supplierId, page.tableData.length]).toEqual(['订货单已入库', '2001', 1])

    await Promise.all([take(), answerQuestion(true)])
    expect(page.form).toMatchObject({
      ...{ supplierId: '2005', paymentTime: getPaymentDate('DATE', 5, { canBeThisMonth: true }), centreId: '101' },
      ...{ warehouseId: '1113', warehouseNo: '0001-3', hasBatch: true },
      orderInfos: JSON.stringify([{ id: order.id, no: order.no }]),
    })
    expect(page.tableData).toMatchObject([{ purchaseCount: 10, count: 0, amount: 0, deliveryAmount: 0 }])
    page.goAdd()
    await page.scanGoods('不在单内')
    expect([overlay.toast, page.isProductPickerHidden, page.canShowSearchButton]).toEqual([
      '未查询到商品：不在单内',
      false,
      true,
    ])

    const audit = page.saveOrder(APPROVE)
    expect((await answerDialog(GoodsNoCount, true)).title).toBe('采购')
    await audit
    expect([overlay.toast, await saveBody()]).toEqual(['清除后商品明细为空', undefined])
  })

  test('a save only removes lines without a quantity if their products weren’t ordered; a scan finds the others', async () => {
    const { page, take } = await ordered()
    await Promise.all([take(), answerQuestion(true)])
    page.tableData = [...page.tableData, { ...biscuit, goodsItemId: '1051', count: 0 }]
    page.goAdd()
    const save = page.saveOrder(SAVE)
    expect((await answerDialog(GoodsNoCount, true)).tableData).toMatchObject([{ goodsItemId: '1051' }])
    await save
    expect([page.state, page.tableData.length]).toEqual([SAVED, 1])
    void page.scanGoods(page.tableData[0]!.code!)
    expect((await answerDialog(ControlGood)).popup).toMatchObject({ operation: { index: 0 } })
  })

  test('the lines stay if the warehouse or centre changes, but not if the store or supplier does', async () => {
    const { page, order, take } = await ordered()
    await Promise.all([take(), answerQuestion(true)])
    page.editGood(0, { ...page.tableData[0], count: 4 })
    const again = page.confirmAddingFromPicker({ ...page.tableData[0], hasSupplierGoods: true })
    expect([await answerQuestion(false), await again]).toEqual(['当前商品已存在,您确定要添加吗?', false])
    const form = { ...page.form }
    const { tableData } = page
    // choosing the same order again changes nothing, even if the picker returns only its id and number
    await Promise.all([choose(page, '订货单'), answerDialog(SelectDocuments, [{ id: order.id, no: order.no }])])
    expect([page.form, page.tableData]).toEqual([form, tableData])
    const moving = { id: '1114', no: '0001-4', name: '周转仓', locationManage: 2 }
    await Promise.all([choose(page, '入库仓库'), answerDialog(SelectWarehouse, moving)])
    await Promise.all([choose(page, '配送中心'), answerDialog(SelectMerchant, { id: '102', name: '城南配送中心' })])
    expect(page.form).toMatchObject({ centreId: '102', warehouseId: '1114', locationManage: 2, merchantId: '111' })
    expect([page.tableData.length, page.hasSourceDocument, page.form.warehouseNo]).toEqual([1, true, '0001-4'])

    const supplier = choose(page, '供应商')
    await answerDialog(SelectSupplier, { id: '2001', name: '云岭', balanceMode: 'CASH' })
    expect(await answerQuestion(false)).toBe('切换供应商会清空单据明细，是否确认切换?')
    await supplier
    expect([page.tableData.length, page.form.supplierId]).toEqual([1, '2005'])

    const store = choose(page, '组织机构')
    expect(await answerDialog(SelectMerchant, { id: '113', name: '中山路店' })).toMatchObject({ centreId: '102' })
    expect(await answerQuestion(true)).toBe('切换组织机构会清空单据明细，是否确认切换？')
    await store
    expect([page.tableData.length, page.hasSourceDocument, page.form.purchaseId]).toEqual([0, false, ''])
  })
})

test.each([
  [undefined, 'CG1'],
  [[{ id: '8', no: 'GD8' }], 'GD8'],
])('a saved delivery shows its order, also if it was created in the back office', async (orderInfos, shown) => {
  const voucher = { ...header, orderInfos: JSON.stringify(orderInfos), storeInVoucherId: '7', storeInVoucherNo: 'CG1' }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_SUPPLIER_DELIVERY_IN', voucher })
  const page = await openEditor('pagesDistribut/requireSupplier', { id })
  await page.init()
  expect(page.headerRows[0]?.getValue?.(page)).toBe(shown)
})

test('the full ordered quantity has exactly the amount of the order', async () => {
  const asked = { deliveryPrice: 8.3333, deliveryAmount: 4000 }
  const details = [{ goodsItemId: '1043', count: 480, price: 7.7083, amount: 3700, ...asked }]
  const order = await source('SL_SUPPLIER_DELIVER_PURCHASE', details)
  const page = await filled('requireSupplier')
  await Promise.all([choose(page, '订货单'), answerDialog(SelectDocuments, [order])])
  page.settingForm.voucherQualityPeriod = false
  await enterLine(page, page.tableData[0]!, { count: '480' })
  expect(page.tableData[0]).toMatchObject({ amount: '3700.00', deliveryAmount: '4000.00' })
  await page.saveOrder(SAVE)
  expect((await saveBody()).details).toMatchObject([{ price: 7.70833333, amount: 3700 }])
})

test('a return has no gifts from the receipt, and the full received quantity has exactly the amount of the receipt', async () => {
  const paid = { goodsItemId: '1043', count: 480, price: 7.7083, amount: 3700 }
  const unsaid = { amount: 0, deliveryPrice: 5, deliveryAmount: null }
  const details = [
    { goodsItemId: '1042', count: 10, giftCount: 2, totalCount: 288, ratio: 24, price: 4, ...unsaid },
    paid,
  ]
  const receipt = await source('SL_SUPPLIER_DELIVERY_IN', details)
  const page = await filled('refundSupplier')
  await Promise.all([choose(page, '入库单'), answerDialog(SelectDocuments, [receipt])])
  page.form.hasBatch = false
  expect(page.tableData[0]).toMatchObject({ amount: 40, deliveryAmount: 50 })
  const { visibleFields } = openLinePopup(page, biscuit)
  // an unknown stock is shown as "--", not as 0
  expect(
    visibleFields.slice(0, 2).map(({ label, key, format }) => [label, key, format(undefined), format(24)]),
  ).toEqual([
    ['库存数量', 'stockCount', '--', '2.00'],
    ['库存数量(小单位)', 'stockCount', '--', '24.00'],
  ])
  for (const count of ['1', '480']) await enterLine(page, page.tableData[1]!, { count })
  expect(page.tableData).toMatchObject([{ count: 10, giftCount: 0, totalCount: '240.0000' }, { amount: '3700.00' }])
})

test('asks before adding products of other suppliers; adding all products of the supplier uses their purchase prices', async () => {
  const page = await filled('requireSupplier')
  const foreign = page.confirmAddingFromPicker({ ...biscuit, hasSupplierGoods: false })
  expect(await answerQuestion(false)).toBe('该商品不属于当前供应商，确认要添加吗？')
  expect([await foreign, await page.confirmAddingFromPicker({ ...biscuit, hasSupplierGoods: true })]).toEqual([
    false,
    true,
  ])

  await page.addTestData()
  expect(page.tableData.length).toBeGreaterThan(20)
  expect(page.tableData.every(line => line.count === 0 && line.price === line.purchasePrice)).toBe(true)
  expect((await desk.getRequests('selectGoods')).at(-1)?.query).toEqual({
    ...{ type: 'SUPPLIER_DELIVERY', noState: 'DISABLED,STOPSALE,STOPBUY', hasManageStock: 'true', returnStock: 'true' },
    ...{ returnSupplier: 'true', orderSupplierId: '2001', supplierId: '2001', 'page.pn': '1', 'page.size': '10000' },
    ...{ orgId: '111', merchantId: '111', centreId: '101', warehouseId: '1111' },
  })
})

test('a return starts with the received quantities, and can’t exceed the stock of a batch', async () => {
  const lines = [
    { goodsItemId: '1043', count: 10, purchaseCount: 12, deliveryPrice: 4, deliveryAmount: 40 },
    { goodsItemId: '1051', count: 2, goodsType: 'CODE', deliveryPrice: 4, deliveryAmount: 8 },
  ]
  const receipt = await source('SL_SUPPLIER_DELIVERY_IN', lines)
  const page = await filled('refundSupplier', { supplierId: '', warehouseId: '' })
  await Promise.all([choose(page, '入库单'), answerDialog(SelectDocuments, [receipt])])
  expect(page.form).toMatchObject({
    ...{ storeInVoucherNo: receipt.no, supplierId: '2005', hasBatch: true, warehouseBatchOutWay: 'BO' },
    paymentTime: header.paymentTime,
  })
  expect(page.tableData).toMatchObject([{ count: 10, deliveryAmount: 40 }, { count: 0 }])
  expect(page.totalAmount).toBe(40)
  expect(page.tableData.map(line => page.getLineColourClass(line))).toEqual(['differs', 'missing'])
  // if the lines stay after a change of the supplier, they still belong to the receipt
  await Promise.all([choose(page, '供应商'), answerDialog(SelectSupplier, { id: '2001', name: '云岭' })])
  expect([page.form.supplierId, page.form.storeInVoucherNo, page.tableData.length]).toEqual(['2001', receipt.no, 2])
  // with this setting, the lines belong to their supplier, so they would be removed: ask first
  await page.apply({ settings: { storeoutLockSupplierGoods: true } })
  const locked = choose(page, '供应商')
  await answerDialog(SelectSupplier, { id: '2003', name: '金穗' })
  expect(await answerQuestion(false)).toBe('切换供应商会清空单据明细，是否确认切换？')
  await locked
  await page.saveOrder(SAVE)
  expect(overlay.toast).toMatch(/^商品\[.*\],未选择批次号$/)

  const popup = page.control({ item: page.tableData[0]!, type: 'edit', index: 0 })
  await typeIntoField(popup, 'count', '6', 'enter')
  expect(overlay.toast).toBe('请选择批次号')
  const picked = popup.openPicker(popup.getLineTexts().find(choice => choice.openPicker)!)
  await answerDialog(SelectBatch, { id: '1', batchNo: 'P1', count: 5, price: 3.3 })
  await picked
  await popup.changeValue('enter')
  expect(overlay.toast).toBe('退货数量不能大于批次库存!')
  await typeIntoField(popup, 'count', '5', 'enter')
  expect(page.tableData[0]).toMatchObject({ batchNo: 'P1', price: '3.3000', amount: '16.50', deliveryAmount: '20.00' })
})
