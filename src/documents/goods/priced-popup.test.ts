import { expect, test } from 'vitest'
import { money } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { enterLine, openEditor, openLinePopup, type TypedValues, typeIntoField, useStandInServer } from '@/testing/desk'

useStandInServer()

const goods: GoodsLine = {
  ...{ goodsId: '1', goodsItemId: '1', no: '1', ratio: 24, deliveryPrice: 2 },
  ...{ deliveryMode: 2, supplierId: '9', supplierName: '云杉' },
}

test.each([
  'pagesStock/stockInOrder',
  'pagesStock/stockBookingSumOrder',
  'delivery/purchaseSupplier',
  'delivery/directTransfer',
  'pagesDistribut/distributionOrders',
  'pagesDistribut/backDistributionOrders',
  'storeAllocation/transfersDeliveryManage',
  'stockManagament/initializationOrders',
  'stockManagament/stockAdjust',
  'wholeaseManagement/salesOrder',
])(
  '%s: a typed amount stays exact on the line, in the total and after reopening, although the price is rounded',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    Object.assign(page.settingForm, { deliveryOrderUpdateAmount: true, purchaseCollectUpdateAmount: true })
    const shown = () => [
      page.getColumnTexts(page.tableData[0]!).right,
      page.totalAmount,
      Number(page.tableData[0]?.amount),
    ]
    const typed = ['123.45', 123.45, 123.45]

    await enterLine(page, goods, { count: '1000', amount: '123.45' })
    expect(shown()).toEqual(typed)
    // the same values in the format of another server
    page.tableData = page.tableData.map(line => ({ ...line, count: '1000.0000', amount: 123.45 }))
    await enterLine(page, page.tableData[0]!, { count: ['1', '1000'] })
    expect(shown()).toEqual(typed)
    page.tableData = page.tableData.map(line => ({ ...line, count: 3, price: '5.0000', amount: undefined }))
    expect(shown().slice(0, 2)).toEqual(['15.00', 15])
    await enterLine(page, page.tableData[0]!, { count: ['1', '3'] })
    expect(shown().slice(0, 2)).toEqual(['15.00', 15])
  },
)

const two = { ...goods, count: 2, price: 5.6, amount: 11.2 }
const sack = { ...goods, count: 1000, price: 0.1235, amount: 123.45, deliveryPrice: 0.1235, deliveryAmount: 123.45 }

test.each<{ what: string; folder?: string; line?: GoodsLine; typed: TypedValues[]; gives: GoodsLine }>([
  { what: 'a wrong amount, then the old price', typed: [{ amount: '3', price: '5.6' }], gives: { amount: '11.20' } },
  {
    what: 'an amount of 0, then a higher quantity',
    typed: [{ amount: '0', count: '12' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'an amount, then a corrected quantity',
    typed: [{ amount: '10', count: ['3', '4'] }],
    gives: { price: '2.5000', amount: '10' },
  },
  {
    what: 'an amount for a product without a price, then a price and a higher quantity',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ amount: '10' }, { price: '5' }, { count: '4' }],
    gives: { price: '5.0000', amount: '20.00' },
  },
  ...['pagesStock/stockInOrder', 'delivery/directTransfer', 'wholeaseManagement/salesOrder'].map(folder => ({
    what: `an amount for a new product without a price, then the quantity (${folder})`,
    folder,
    line: { ...goods, deliveryPrice: 0 },
    typed: [{ amount: '60', count: ['1', '12'] }],
    gives: { count: '12', amount: expect.toSatisfy(amount => Number(amount) === 60) },
  })),
  ...['pagesStock/stockInOrder', 'delivery/directTransfer', 'wholeaseManagement/salesOrder'].map(folder => ({
    what: `an amount of 0 for a new product, then the quantity (${folder})`,
    folder,
    line: { ...two, count: 0, amount: undefined },
    typed: [{ amount: '0', count: '12' }],
    gives: { count: '12', price: 0 },
  })),
  ...['pagesStock/stockBookingOrder', 'stockManagament/initializationOrders'].map(folder => ({
    what: `a price in the amount field by mistake, then in the price field, then the quantity (${folder})`,
    folder,
    line: { ...goods, purchasePrice: 5, stockCost: 5 },
    typed: [{ amount: '5', price: '5', count: '10' }],
    gives: { price: '5.0000', amount: '50.00' },
  })),
  {
    what: 'an amount, a price, then the quantity (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    typed: [{ amount: '10', price: '5', count: '12' }],
    gives: { price: '5', amount: 60 },
  },
  {
    what: 'an amount, a price that is cleared again, then the quantity',
    line: goods,
    typed: [{ amount: '60', price: ['7', ''], count: '12' }],
    gives: { price: '5.0000', amount: '60' },
  },
  {
    what: 'an amount, a price of 0, then the quantity (pagesStock/stockBookingOrder)',
    folder: 'pagesStock/stockBookingOrder',
    line: goods,
    typed: [{ amount: '3', price: '0', count: '5' }],
    gives: { count: '5', price: '0', amount: '0.00' },
  },
  {
    what: 'an amount of 0 in place of one that was rounded to 0.00, then a higher quantity',
    typed: [{ price: '0.01', count: '0.3' }, { amount: '0' }, { count: '1000' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'an amount that is cleared again, where it was 0 before (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    line: { ...two, amount: '0.00' },
    typed: [{ amount: ['3', ''] }],
    gives: { price: 5.6 },
  },
  {
    what: 'an amount of 0 where nobody had entered one, then the quantity (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    line: { ...two, amount: 0 },
    typed: [{ amount: '0', count: '12' }],
    gives: { price: 0, amount: 0 },
  },
  {
    what: 'an amount, then a price that is cleared again (stockManagament/stockAdjust)',
    folder: 'stockManagament/stockAdjust',
    typed: [{ amount: '10', price: ['3', ''] }],
    gives: { price: '5.00', amount: '10' },
  },
  { what: 'an amount that is cleared later', typed: [{ amount: '10' }, { amount: '' }], gives: { price: '5.0000' } },
  { what: 'an amount, then a cleared price', typed: [{ amount: '10', price: ['3', ''] }], gives: { price: '5.0000' } },
  {
    what: 'an amount of 0, then a quantity of gifts',
    folder: 'pagesStock/stockInOrder',
    typed: [{ amount: '0', giftCount: '1', salePrice2: '8' }],
    gives: { price: 0, amount: '0.00' },
  },
  {
    what: 'an amount of 0 in a transfer to another store',
    folder: 'storeAllocation/transfersDeliveryManage',
    typed: [{ amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'a new price where the amount was 0, then an amount of 0',
    line: { ...two, amount: 0 },
    typed: [{ price: '4', amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'a new amount where it was 0, then 0 again',
    line: { ...two, amount: '0.0000' },
    typed: [{ amount: ['12', '', '0'] }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'an amount, then a quantity of 0',
    line: { ...two, count: 0, amount: 0 },
    typed: [{ amount: '12', count: '0' }],
    gives: { count: '0', amount: '0.00' },
  },
  ...[
    'stockManagament/initializationOrders',
    'delivery/directTransfer',
    'pagesStock/highReturnLowAdvanceOrder',
  ].flatMap(folder =>
    ['', '0'].map(none => ({
      what: `a wrong quantity, the amount, ${none || 'nothing'} as the quantity, then the right quantity (${folder})`,
      folder,
      line: { ...goods, stockCost: 5, outPrice: 5, inPrice: 5 },
      typed: [
        { count: '1', amount: '60', outAmount: '60' },
        { count: none },
        { price: [], outPrice: [] },
        { count: '12' },
      ],
      gives: folder.endsWith('Order') ? { outPrice: '5.0000', outAmount: '60' } : { price: '5.0000', amount: '60' },
    })),
  ),
  {
    what: 'an amount, then a price, where the stored quantity is 0',
    line: { ...two, count: '0.0000', price: 0, amount: 0 },
    typed: [{ amount: '60', price: '5' }],
    gives: { count: '12.0000', amount: '60' },
  },
  {
    what: 'a quantity for a line that was loaded without a price',
    line: { ...two, price: undefined },
    typed: [{ count: '4' }],
    gives: { price: '5.6000', amount: '22.40' },
  },
  {
    what: 'other values, then the original ones',
    line: sack,
    typed: [{ count: '7', price: '3' }, { count: '1000' }, { price: '0.1235' }],
    gives: { amount: '123.45' },
  },
  {
    what: 'nothing after a tap on an amount that was missing when the line was loaded',
    line: { ...two, amount: undefined },
    typed: [{ amount: [] }],
    gives: { price: '5.6000', amount: '11.20' },
  },
  {
    what: 'the same price again, where the amount was 0',
    line: { ...two, amount: 0 },
    typed: [{ price: '5.6' }],
    gives: { amount: '11.20' },
  },
  ...['pagesStock/stockInOrder', 'pagesStock/stockBookingOrder', 'delivery/directTransfer'].map(folder => ({
    what: `a quantity of gifts, then an empty amount where it was 0 (${folder})`,
    folder,
    line: { ...two, amount: '0.0000' },
    typed: [{ giftCount: '1', amount: '' }],
    gives: { price: '5.6000', amount: '11.20' },
  })),
  {
    what: 'a price for a free product, then an amount of 0 again',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ price: '3', amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'a quantity for a free product',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ count: ['7', '2'] }],
    gives: { price: 0, amount: '0.00' },
  },
  ...['pagesDistribut/requireSupplier', 'pagesDistribut/refundSupplier', 'delivery/purchaseSupplier'].map(folder => ({
    what: `another quantity, then the original one (${folder})`,
    folder,
    line: sack,
    typed: [{ count: ['1', '1000'] }],
    gives: { amount: '123.45', deliveryAmount: '123.45' },
  })),
])(
  'the last typed price or amount counts. Typed: $what',
  async ({ folder = 'pagesStock/stockBookingOrder', line = two, ...row }) => {
    const page = await openEditor(folder)
    await page.init()
    page.tableData = [line]
    await enterLine(page, line, ...row.typed)
    expect(page.tableData).toMatchObject([row.gives])
  },
)

test.each<[string, TypedValues, TypedValues, GoodsLine]>([
  ['stockManagament/initializationOrders', { amount: '60', price: '5' }, { count: '10' }, { amount: '50.00' }],
  ['wholeaseManagement/salesOrder', { count: '100000', amount: '3' }, { count: '200000' }, { amount: 6 }],
])(
  '%s: once a line is stored, a new quantity is multiplied by its price, even by a very low one',
  async (folder, ...[first, then, gives]) => {
    const page = await openEditor(folder)
    await page.init()
    await enterLine(page, goods, first)
    await enterLine(page, page.tableData[0]!, then)
    expect(page.tableData).toMatchObject([gives])
  },
)

test.each(['pagesStock/stockInOrder', 'pagesStock/stockBookingOrder'])(
  '%s: the amount that the catalogue has for a new product is ignored',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    await enterLine(page, { ...goods, purchasePrice: 4, price: 4, count: 5, amount: 99 }, { count: ['2', '5'] })
    expect(page.tableData).toMatchObject([{ count: '5', amount: '20.00' }])
  },
)

test.each([
  ...['pagesStock/stockInOrder', 'pagesStock/stockOutOrder', 'pagesDistribut/distributionOrders'],
  ...['stockManagament/otherIn', 'stockManagament/transfersOrders', 'storeAllocation/transfersDeliveryManage'],
  ...['wholeaseManagement/salesOrder', 'wholeaseManagement/salesReturnOrder'],
])(
  '%s: after other quantities, the original quantity gets its original amount back, even if the loaded price was rounded',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    page.settingForm.voucherQualityPeriod = false
    page.tableData = [{ ...goods, count: 480, price: 7.7083, amount: 3700 }]
    for (const count of ['4', '480']) await enterLine(page, page.tableData[0]!, { count })
    expect(money(page.tableData[0]!.amount)).toBe('3700.00')
  },
)

test('the button that calculates the price keeps the old price if nobody has entered an amount', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const line = { ...two, amount: 0 }
  page.tableData = [line]
  const popup = openLinePopup(page, line)
  popup.calculatePriceFromAmount()
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ price: '5.6000', amount: '11.20' }])
})

test('an amount that was stored without price and quantity stays when the quantity is entered later', async () => {
  for (const folder of ['pagesStock/stockBookingOrder', 'stockManagament/initializationOrders']) {
    const page = await openEditor(folder)
    await page.init()
    await enterLine(page, goods, { amount: '60' })
    await enterLine(page, page.tableData[0]!, { count: '12' })
    expect(page.tableData).toMatchObject([{ count: '12', price: '5.0000', amount: '60' }])
  }
})

test('a price that the button has calculated from the amount does not count as typed', async () => {
  const page = await openEditor('stockManagament/initializationOrders')
  await page.init()
  for (const counts of [['1', '12'], ['12']]) {
    const popup = openLinePopup(page, { ...goods, stockCost: 5 })
    const last = counts.pop()!
    for (const count of counts) await typeIntoField(popup, 'count', count)
    await typeIntoField(popup, 'amount', '60')
    popup.calculatePriceFromAmount()
    await typeIntoField(popup, 'count', last)
    expect(await popup.changeValue('enter')).toMatchObject({ price: '5.0000', amount: '60' })
  }
})

test('after a price of 0 was typed, the button that calculates the price leaves the product free', async () => {
  const page = await openEditor('delivery/purchaseSupplier')
  await page.init()
  page.tableData = [two]
  const popup = openLinePopup(page, two)
  await typeIntoField(popup, 'price', '0')
  popup.calculatePriceFromAmount()
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ price: 0, amount: '0.00' }])
})

test('a line is stored only once, even if a scanned code restores the values of its popup meanwhile', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const popup = openLinePopup(page, goods)
  const putBack = popup.createUndoAction()
  const first = popup.changeValue('enter')
  putBack()
  await Promise.all([first, popup.changeValue('enter')])
  expect(page.tableData).toHaveLength(1)
})

test('keys after a tap on a read-only field do not change any other field', async () => {
  const page = await openEditor('stockManagament/otherIn')
  await page.init()
  const popup = openLinePopup(page, goods)
  await typeIntoField(popup, 'count', '3')
  await typeIntoField(popup, 'amount', '1')
  expect([await popup.changeValue('enter'), popup.goodMsg.count]).toEqual([undefined, '3'])
  await typeIntoField(popup, 'price', '3.3', 'enter')
  expect(page.tableData).toMatchObject([{ count: '3', amount: '9.90' }])
  // if the user clears the quantity and then taps a read-only field, the quantity returns
  await enterLine(page, page.tableData[0]!, { count: '', amount: [] })
  expect(page.tableData).toMatchObject([{ count: '3', amount: '9.90' }])
})
