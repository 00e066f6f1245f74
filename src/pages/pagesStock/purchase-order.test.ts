import { describe, expect, test } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { getUserInfo } from '@/common/session'
import { APPROVE, EDITING, type GoodsLine, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import SupNoEqGoods from '@/documents/goods/SupNoEqGoods.vue'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectGoods, SelectMerchant, SelectSupplier, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  type TypedValues,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import type { PurchaseOrder } from './purchase-order'

const desk = useStandInServer()

const families = { 采购订货单: 'stockBookingOrder', 永续订货单: 'continueBookingOrder' }
const titles = Object.keys(families) as (keyof typeof families)[]

const header = { merchantId: '111', warehouseId: '1111', supplierId: '2003', purchaseId: '3001' }
const biscuits: GoodsLine = {
  goodsId: '1003',
  goodsItemId: '1043',
  no: '100003',
  name: '饼干',
  ratio: 12,
  supplierIds: '2003',
}

async function createFilledDocument(title: keyof typeof families, lines: GoodsLine[] = []) {
  const page = await openEditor<PurchaseOrder>(`pagesStock/${families[title]}`)
  await page.init()
  await page.apply({ header, lines })
  return page
}

describe('quantity, price and amount of an ordered line', () => {
  const four = { ...biscuits, count: 4, price: 2.5, amount: 10 }
  test.each<{ what: string; line?: GoodsLine; typed: TypedValues; expectedLine: GoodsLine }>([
    {
      what: 'a typed quantity changes the amount',
      typed: { count: '3' },
      expectedLine: { count: '3', price: '2.5000', amount: '7.50' },
    },
    {
      what: 'the price stays although the amount is rounded',
      line: { ...four, price: 1.2345 },
      typed: { count: '3' },
      expectedLine: { price: '1.2345', amount: '3.70' },
    },
    {
      what: 'a typed price changes the amount',
      typed: { price: '5.005' },
      expectedLine: { price: '5.0050', amount: '20.02' },
    },
    {
      what: 'a typed amount changes the price',
      typed: { amount: '100' },
      expectedLine: { price: '25.0000', amount: '100' },
    },
    {
      what: 'a typed amount stays although the price is rounded',
      line: { ...four, count: 3 },
      typed: { amount: '100' },
      expectedLine: { price: '33.3333', amount: '100' },
    },
    {
      what: 'a missing quantity is calculated from the amount',
      line: { ...four, count: 0 },
      typed: { amount: ['1', '11'] },
      expectedLine: { count: '4.4000', price: 2.5 },
    },
    {
      what: 'the old quantity returns if the field is left empty',
      typed: { count: ['7', ''] },
      expectedLine: { count: 4, price: '2.5000', amount: 10 },
    },
    {
      what: 'a typed quantity of 0 keeps the price',
      typed: { count: '0' },
      expectedLine: { count: '0', price: 2.5, amount: '0.00' },
    },
  ])('$what', async ({ line = four, typed, expectedLine }) => {
    for (const title of titles) {
      const page = await createFilledDocument(title, [line])
      await enterLine(page, line, typed)
      expect(page.tableData).toMatchObject([expectedLine])
    }
  })

  test('a typed amount stays after a tap on the quantity', async () => {
    const page = await createFilledDocument('采购订货单', [four])
    await enterLine(page, four, { amount: '100', count: [] })
    expect(page.tableData).toMatchObject([{ count: 4, price: '25.0000', amount: '100' }])
  })

  test('the button that calculates the price changes nothing before an amount is typed', async () => {
    const page = await createFilledDocument('采购订货单', [four])
    const popup = openLinePopup(page, four)
    await typeIntoField(popup, 'amount')
    popup.calculatePriceFromAmount()
    expect(popup.goodMsg).toMatchObject({ price: '2.5000', amount: 10 })
    await popup.changeValue('12')
    expect(popup.goodMsg.amount).toBe('12')
    await typeIntoField(popup, 'count', '3', 'enter')
    expect(page.tableData).toMatchObject([{ price: '4.0000', amount: '12' }])
  })

  test('orders show the stock in the unit of the line; standing orders have no base units', async () => {
    const item = { ...biscuits, stockCount: 120, activityPrice: -1, newPurchasePrice: 2.5, purchasePrice: 3 }
    const seen = titles.map(async title => {
      const page = await createFilledDocument(title)
      const popup = openLinePopup(page, item)
      const [stock] = popup.visibleFields
      await typeIntoField(popup, 'count', '2', 'enter')
      return [stock?.format(popup.goodMsg.stockCount), page.tableData[0]?.totalCount, page.tableData[0]?.price]
    })
    expect(await Promise.all(seen)).toEqual([
      ['10.00', '24.0000', '2.5000'],
      ['10.00', undefined, '2.5000'],
    ])

    const page = await createFilledDocument('采购订货单', [item])
    await page.apply({ settings: { purchaseOrderUpdatePrice: false } })
    const typed = openLinePopup(page, item).visibleFields.filter(figure => figure.isEditable)
    expect(typed.map(({ key }) => key)).toEqual(['count', 'amount'])
    // the stock in the new warehouse isn't known yet
    const row = page.headerRows.find(({ label }) => label === '订货仓库')!
    await Promise.all([page.selectDkRow(row), answerDialog(SelectWarehouse, { id: '1112', name: '货架仓' })])
    const [line] = page.tableData
    expect(openLinePopup(page, line!).visibleFields[0]?.format(line?.stockCount)).toBe('--')
  })
})

test.each([
  {
    where: 'merged if the displayed prices are the same',
    prices: ['1.004', '1.001'],
    merges: true,
    details: [{ price: '1.004', count: 3, totalCount: 36, amount: 3 }],
  },
  {
    where: 'separate if the prices differ',
    prices: ['1.004', '1.006'],
    merges: true,
    details: [{ count: '1' }, { count: '2' }],
  },
  {
    where: 'separate if the prices differ in cents that are not displayed',
    prices: ['4.24', '4.21'],
    decimals: 1,
    merges: true,
    details: [{ count: '1' }, { count: '2' }],
  },
  {
    where: 'separate if the prices differ and the number of decimals is not set',
    prices: ['1.004', '1.001'],
    decimals: '',
    merges: true,
    details: [{ count: '1' }, { count: '2' }],
  },
  {
    where: 'separate if the settings say so',
    prices: ['1', '1'],
    merges: false,
    details: [{ count: '1' }, { count: '2' }],
  },
])('lines of the same product are $where', async ({ prices: [first, second], decimals = 2, merges, details }) => {
  storage.setJson('info', { ...getUserInfo(), settings: { ORDER_PRICE_ACCURACY: decimals } })
  for (const title of titles) {
    const page = await createFilledDocument(title, [
      { ...biscuits, price: first, count: '1', totalCount: '12.0000', amount: '1.00' },
      { ...biscuits, price: second, count: '2', totalCount: '24.0000', amount: '2.00' },
    ])
    await page.apply({ settings: { purchaseOrderMerge: merges } })
    await page.saveOrder(SAVE)
    const { body } =
      (await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST').at(-1) ?? {}
    expect(body.details).toMatchObject(details)
    expect(body.details).toHaveLength(details.length)
    expect(page.tableData).toHaveLength(details.length)
  }
})

test('choosing a supplier sets the price basis, and the payment date of a one-time order', async () => {
  for (const title of titles) {
    const page = await createFilledDocument(title, [{ ...biscuits, count: '1', price: '5' }])
    const choose = (label: string) => page.selectDkRow(page.headerRows.find(row => row.label === label) as never)
    const supplier = {
      id: '2002',
      name: '海蓝',
      balanceMode: { key: 'OTHER' },
      settlePeriod: 12,
      storeInPrice: 'STOCK_COST',
    }
    const picked = choose('供应商')
    await answerDialog(SelectSupplier, supplier)
    expect(await answerQuestion(true)).toBe('切换供应商会清空单据明细，是否确认切换?')
    await picked
    expect([page.tableData.length, page.form.supplierId, page.settingForm.supPriceSetting]).toEqual([
      0,
      '2002',
      'STOCK_COST',
    ])
    expect(page.form.paymentTime).toBe(title === '采购订货单' ? new DateHelper().add(12, 'days').format() : undefined)

    await Promise.all([
      choose('订货机构'),
      answerDialog(SelectMerchant, { id: '112', name: '解放路店' }),
      answerQuestion(true),
    ])
    expect(page.form).toMatchObject({ merchantId: '112', warehouseId: '', supplierId: '', purchaseId: '' })
  }
})

test('a new order expires after a week; a saved one keeps its expiry date', async () => {
  const order = await createFilledDocument('采购订货单', [{ ...biscuits, count: '3', price: '2.50', amount: '7.50' }])
  expect(order.form.validityTime).toBe(new DateHelper().add(7, 'days').format())
  await order.apply({ header: { validityTime: getToday() } })
  await order.saveOrder(SAVE)
  expect([order.state, order.form.validityTime]).toEqual([SAVED, getToday()])
  expect([order.getColumnTexts(order.tableData[0] ?? {}), order.totals[1]]).toEqual([
    { left: '3.000', middle: '2.5000', right: '7.50' },
    { label: '金额合计', text: '7.50' },
  ])
})

test('choosing a product of another supplier asks for confirmation, or is rejected if the settings say so', async () => {
  const page = await createFilledDocument('采购订货单')
  expect(await page.confirmAddingFromPicker({ ...biscuits, hasSupplierGoods: true })).toBe(true)
  const [taken, question] = await Promise.all([page.confirmAddingFromPicker(biscuits), answerQuestion(true)])
  expect([taken, question]).toEqual([true, '该商品不属于当前供应商，确认要添加吗？'])
  await page.apply({ settings: { purchaseLockSupplierGoods: true } })
  expect([await page.confirmAddingFromPicker(biscuits), overlay.toast]).toEqual([
    false,
    '商品[饼干]，不属于当前供应商！',
  ])
  const [, { hiddenSupplier }] = await Promise.all([page.selectGoods(), answerDialog(SelectGoods)])
  expect(hiddenSupplier).toBe(true)
  // a line that is already in the order can still be edited
  await Promise.all([page.operateGoods({ item: biscuits, type: 'edit', index: 0 }), answerDialog(ControlGood)])
  await page.getScanGoods('nothing has this')
  expect((await desk.getRequests('selectGoods')).at(-1)?.query.supplierId).toBe('2003')
})

test('a save asks about products that are already on their way, an approval about products of other suppliers', async () => {
  for (const title of titles) {
    const page = await createFilledDocument(title, [
      { ...biscuits, count: '1', price: '5', amount: '5.00', noArrival: 1 },
      { ...biscuits, goodsItemId: '1044', count: '1', price: '5', amount: '5.00', supplierIds: '2001' },
      // products without a quantity aren't ordered, so nothing is asked about them
      { ...biscuits, goodsItemId: '1045', count: 0, noArrival: 1, supplierIds: '2001' },
    ])
    const [asked] = await Promise.all([answerDialog(SupNoEqGoods), page.saveOrder(SAVE)])
    expect(asked.title).toBe('下列商品存在未到货记录，您是否确认继续向此供应商订货')
    expect(asked.tableData).toMatchObject([{ goodsItemId: '1043' }])
    expect(page.selectId).toBe('')

    const saved = page.saveOrder(SAVE)
    await answerDialog(SupNoEqGoods, true)
    await answerDialog(GoodsNoCount, true)
    await saved
    expect(page.state).toBe(SAVED)
    const audited = page.saveOrder(APPROVE)
    expect((await answerDialog(SupNoEqGoods, true)).tableData).toMatchObject([{ goodsItemId: '1044' }])
    expect(await answerQuestion(false)).toContain('确定审核')
    await audited
    // after a server task has failed to approve it, the order must be saved again
    await desk.sendCommand('task', { on: 'audit', polls: 0, code: -1 })
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    expect(page.state).toBe(EDITING)
    // a question that the user has confirmed isn't asked again
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    expect(page.state).toBe(READ_ONLY)
  }
})
