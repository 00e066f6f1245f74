import { expect, test } from 'vitest'
import { DateHelper } from '@/common/date-helper'
import { APPROVE, EDITING, type GoodsLine, SAVE } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { overlay } from '@/platform/overlay'
import { SelectCustomer, SelectMerchant, SelectSupplier } from '@/select-model'
import { answerDialog, answerQuestion, enterLine, openEditor, openLinePopup, useStandInServer } from '@/testing/desk'
import type SupplierOrder from './purchaseSupplier/add'

const desk = useStandInServer()

const inDays = (days: number) => new DateHelper().add(days, 'days').format()
const choose = (page: DocumentEditMixin, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label)!)

async function openNewOrder(): Promise<SupplierOrder> {
  const page = await openEditor<SupplierOrder>('delivery/purchaseSupplier')
  await page.init()
  await page.apply({
    header: { centreId: '101', merchantId: '111', warehouseId: '1111', supplierId: '2001', purchaseId: '3001' },
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', purchaseOrderUpdatePrice: true },
  })
  return page
}
const goods: GoodsLine = {
  ...{ goodsItemId: '1053', name: '饼干', no: '1', ratio: 6, activityPrice: -1 },
  ...{ purchasePrice: 9, newPurchasePrice: 8, stockCost: 2.5, stockCount: 30 },
}

test('the price basis and the expiry date come from the supplier; by default, an order is valid for a week', async () => {
  const page = await openNewOrder()
  expect(page.form.validityTime).toBe(inDays(7))
  const basis = () => page.headerRows.find(({ label }) => label === '订货单价')?.getValue?.(page)
  const take = (terms: object) =>
    Promise.all([
      choose(page, '供应商'),
      answerDialog(SelectSupplier, { id: '2002', no: 'S2', name: '海蓝', ...terms }),
    ])
  await take({ purchasePrice: { key: 'STOCK_COST' }, deliveryPeriod: 3 })
  expect([basis(), page.form.validityTime]).toEqual(['库存成本均价', inDays(3)])
  const lines = [{ ...goods, count: 1 }]
  await page.apply({ lines })
  const other = { id: '2003', name: '金穗', purchasePrice: null, deliveryPeriod: 0 }
  const [, question] = await Promise.all([take(other), answerQuestion(false)])
  expect(question).toBe('切换供应商会清空单据明细，是否确认切换?')
  expect([page.form.supplierId, page.form.validityTime, page.tableData.length]).toEqual(['2002', inDays(3), 1])
  await Promise.all([take(other), answerQuestion(true)])
  expect([basis(), page.form.validityTime, page.tableData.length]).toEqual(['最后采购单价', inDays(7), 0])
  await page.apply({ lines })

  const store = choose(page, '订货机构')
  expect(await answerDialog(SelectMerchant, { id: '113', name: '中山路店' })).toMatchObject({ centreId: '101' })
  await answerQuestion(true)
  await store
  const { merchantId, warehouseId, supplierId, supplierNo, purchaseId } = page.form
  expect([merchantId, warehouseId, supplierId, supplierNo, purchaseId]).toEqual(['113', '', '', '', ''])
  expect(page.tableData).toEqual([])
})

test('a new price basis gives all lines the prices that new lines would get; the stock cost is the cost of one base unit', async () => {
  const page = await openNewOrder()
  const change = async (key: string, isConfirmed: boolean) => {
    const change = choose(page, '订货单价')
    await answerDialog(SelectCustomer, { key, text: '' })
    const question = await answerQuestion(isConfirmed)
    await change
    return question
  }
  const unknown = { name: '面包', no: '2', count: 1000, price: 0.1234, amount: 123.4, newPurchasePrice: 9 }
  const screws = { name: '螺丝', no: '3', count: 100_000, price: 0.01, amount: 1000, stockCost: 0.0123 }
  await page.apply({
    lines: [
      { ...goods, count: 2, price: 8, amount: 16, deliveryPrice: 16, deliveryAmount: 1 },
      { ...goods, count: 0, price: 8, amount: 7 },
      unknown,
      screws,
    ],
  })
  expect(await change('STOCK_COST', false)).toBe('切换后是否改变已选择商品的订货单价为库存成本均价?')
  expect([page.tableData[0]?.price, openLinePopup(page, goods).goodMsg.price]).toEqual([8, 8])
  await change('STOCK_COST', true)
  expect(page.tableData).toMatchObject([
    { price: '15.00', priceType: 2, amount: '30.00', deliveryAmount: '32.00' },
    { price: '15.00', amount: 7 },
    unknown,
    { price: '0.0123', amount: '1230.00' },
  ])
  expect(openLinePopup(page, goods).goodMsg.price).toBe(15)
  expect(openLinePopup(page, { ...goods, stockCost: 0 }).goodMsg.price).toBe(9)
  expect(openLinePopup(page, { ...goods, activityPrice: 4.2 }).goodMsg.price).toBe(4.2)
})

test('all products of a supplier can be added as lines without a quantity; existing lines are only replaced after a question', async () => {
  const page = await openNewOrder()
  // the amount from the catalogue is ignored, because nobody has agreed to it
  await enterLine(page, { ...goods, count: 3, deliveryPrice: 9, deliveryAmount: 50 }, { count: '3' })
  expect(page.tableData).toMatchObject([{ count: '3', price: 8, amount: '24.00', deliveryAmount: '27.00' }])
  // products of other suppliers need no question
  expect(await page.confirmAddingFromPicker({ ...goods, goodsItemId: '9', hasSupplierGoods: false })).toBe(true)
  await Promise.all([page.addTestData(), answerQuestion(false)])
  expect(page.tableData.length).toBe(1)
  await Promise.all([page.addTestData(), answerQuestion(true)])
  expect(page.tableData.length).toBeGreaterThan(20)
  expect(page.tableData.every(line => line.count === 0 && Number(line.price) > 0)).toBe(true)
  expect((await desk.getRequests('selectGoods')).at(-1)?.query).toEqual({
    ...{ type: 'SUPPLIER_DELIVERY', noState: 'DISABLED,STOPSALE,STOPBUY', hasManageStock: 'true', returnStock: 'true' },
    ...{ returnSupplier: 'true', orderSupplierId: '2001', supplierId: '2001', 'page.pn': '1', 'page.size': '10000' },
    ...{ orgId: '111', merchantId: '111', centreId: '101', warehouseId: '1111' },
  })
  await enterLine(page, page.tableData[0]!, { count: '3' })
  await page.apply({ header: { validityTime: '2030-01-31' }, lines: page.tableData.slice(0, 1) })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.form.no?.slice(0, 2), page.form.validityTime]).toEqual(['保存成功', 'GD', '2030-01-31'])
  const { price, amount } = (await desk.getRequests('vouchers/create')).at(-1)!.body.details[0]
  expect([typeof price, typeof amount]).toEqual(['number', 'number'])

  await desk.sendCommand('task', { on: 'audit', code: -1, msg: '供应商已停用' })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(page.state).toBe(EDITING)
})
