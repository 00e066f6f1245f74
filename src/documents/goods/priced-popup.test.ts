import { expect, test } from 'vitest'
import { money } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { enterLine, openEditor, openLine, type Typed, typeInto, useDesk } from '@/testing/desk'

useDesk()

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
  '%s: an amount that its price is only rounded from is the same on the line, in the total and when it is reopened',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    Object.assign(page.settingForm, { deliveryOrderUpdateAmount: true, purchaseCollectUpdateAmount: true })
    const shown = () => [page.lineFigures(page.tableData[0]!)[2], page.totalAmount, Number(page.tableData[0]?.amount)]
    const typed = ['123.45', 123.45, 123.45]

    await enterLine(page, goods, { count: '1000', amount: '123.45' })
    expect(shown()).toEqual(typed)
    // as another server writes it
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

test.each<{ what: string; folder?: string; line?: GoodsLine; typed: Typed[]; gives: GoodsLine }>([
  { what: 'a wrong amount, and the price again', typed: [{ amount: '3', price: '5.6' }], gives: { amount: '11.20' } },
  {
    what: 'nothing, and then more of them',
    typed: [{ amount: '0', count: '12' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'an amount, and then how many they really are',
    typed: [{ amount: '10', count: ['3', '4'] }],
    gives: { price: '2.5000', amount: '10' },
  },
  {
    what: 'an amount for goods that had no price, and later more of them',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ amount: '10' }, { price: '5' }, { count: '4' }],
    gives: { price: '5.0000', amount: '20.00' },
  },
  ...['pagesStock/stockInOrder', 'delivery/directTransfer', 'wholeaseManagement/salesOrder'].map(folder => ({
    what: `an amount for new goods without a price, and then how many (${folder})`,
    folder,
    line: { ...goods, deliveryPrice: 0 },
    typed: [{ amount: '60', count: ['1', '12'] }],
    gives: { count: '12', amount: expect.toSatisfy(amount => Number(amount) === 60) },
  })),
  ...['pagesStock/stockInOrder', 'delivery/directTransfer', 'wholeaseManagement/salesOrder'].map(folder => ({
    what: `nothing for new goods, and then how many (${folder})`,
    folder,
    line: { ...two, count: 0, amount: undefined },
    typed: [{ amount: '0', count: '12' }],
    gives: { count: '12', price: 0 },
  })),
  ...['pagesStock/stockBookingOrder', 'stockManagament/initializationOrders'].map(folder => ({
    what: `a price into the amount, then where it belongs, and then how many (${folder})`,
    folder,
    line: { ...goods, purchasePrice: 5, stockCost: 5 },
    typed: [{ amount: '5', price: '5', count: '10' }],
    gives: { price: '5.0000', amount: '50.00' },
  })),
  {
    what: 'an amount, the price that it gives, and then how many (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    typed: [{ amount: '10', price: '5', count: '12' }],
    gives: { price: '5', amount: 60 },
  },
  {
    what: 'an amount, no price, and then how many',
    line: goods,
    typed: [{ amount: '60', price: ['7', ''], count: '12' }],
    gives: { price: '5.0000', amount: '60' },
  },
  {
    what: 'an amount, a price of 0, and then how many (pagesStock/stockBookingOrder)',
    folder: 'pagesStock/stockBookingOrder',
    line: goods,
    typed: [{ amount: '3', price: '0', count: '5' }],
    gives: { count: '5', price: '0', amount: '0.00' },
  },
  {
    what: 'an amount of 0 for what rounding had made 0.00, and then more of them',
    typed: [{ price: '0.01', count: '0.3' }, { amount: '0' }, { count: '1000' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'nothing into an amount of 0 (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    line: { ...two, amount: '0.00' },
    typed: [{ amount: ['3', ''] }],
    gives: { price: 5.6 },
  },
  {
    what: 'an amount of 0 beside one that says nothing (wholeaseManagement/salesOrder)',
    folder: 'wholeaseManagement/salesOrder',
    line: { ...two, amount: 0 },
    typed: [{ amount: '0', count: '12' }],
    gives: { price: 0, amount: 0 },
  },
  {
    what: 'an amount, and then no price (stockManagament/stockAdjust)',
    folder: 'stockManagament/stockAdjust',
    typed: [{ amount: '10', price: ['3', ''] }],
    gives: { price: '5.00', amount: '10' },
  },
  { what: 'an amount, and then no other', typed: [{ amount: '10' }, { amount: '' }], gives: { price: '5.0000' } },
  { what: 'an amount, and then no price', typed: [{ amount: '10', price: ['3', ''] }], gives: { price: '5.0000' } },
  {
    what: 'nothing for the goods, then gifts',
    folder: 'pagesStock/stockInOrder',
    typed: [{ amount: '0', giftCount: '1', salePrice2: '8' }],
    gives: { price: 0, amount: '0.00' },
  },
  {
    what: 'nothing for the goods that another store gets',
    folder: 'storeAllocation/transfersDeliveryManage',
    typed: [{ amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'another price beside an amount of 0, and then nothing',
    line: { ...two, amount: 0 },
    typed: [{ price: '4', amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'another amount in place of 0, and then nothing',
    line: { ...two, amount: '0.0000' },
    typed: [{ amount: ['12', '', '0'] }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'an amount, and then that there are none',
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
      what: `a wrong quantity, what all of it costs, ${none || 'no quantity'}, and then how many (${folder})`,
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
    what: 'a price for what was paid, where a stored quantity is 0',
    line: { ...two, count: '0.0000', price: 0, amount: 0 },
    typed: [{ amount: '60', price: '5' }],
    gives: { count: '12.0000', amount: '60' },
  },
  {
    what: 'the quantity of what came without a price',
    line: { ...two, price: undefined },
    typed: [{ count: '4' }],
    gives: { price: '5.6000', amount: '22.40' },
  },
  {
    what: 'other figures, and then those that were there',
    line: sack,
    typed: [{ count: '7', price: '3' }, { count: '1000' }, { price: '0.1235' }],
    gives: { amount: '123.45' },
  },
  {
    what: 'nothing into an amount that a load has left out',
    line: { ...two, amount: undefined },
    typed: [{ amount: [] }],
    gives: { price: '5.6000', amount: '11.20' },
  },
  {
    what: 'the price beside an amount of 0',
    line: { ...two, amount: 0 },
    typed: [{ price: '5.6' }],
    gives: { amount: '11.20' },
  },
  ...['pagesStock/stockInOrder', 'pagesStock/stockBookingOrder', 'delivery/directTransfer'].map(folder => ({
    what: `nothing beside an amount of 0 (${folder})`,
    folder,
    line: { ...two, amount: '0.0000' },
    typed: [{ giftCount: '1', amount: '' }],
    gives: { price: '5.6000', amount: '11.20' },
  })),
  {
    what: 'a price for free goods, and then nothing for them again',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ price: '3', amount: '0' }],
    gives: { price: 0, amount: '0' },
  },
  {
    what: 'the quantity of free goods',
    line: { ...two, price: 0, amount: 0 },
    typed: [{ count: ['7', '2'] }],
    gives: { price: 0, amount: '0.00' },
  },
  ...['pagesDistribut/requireSupplier', 'pagesDistribut/refundSupplier', 'delivery/purchaseSupplier'].map(folder => ({
    what: `the quantity again (${folder})`,
    folder,
    line: sack,
    typed: [{ count: ['1', '1000'] }],
    gives: { amount: '123.45', deliveryAmount: '123.45' },
  })),
])(
  'a line costs what was typed last: $what',
  async ({ folder = 'pagesStock/stockBookingOrder', line = two, ...row }) => {
    const page = await openEditor(folder)
    await page.init()
    page.tableData = [line]
    await enterLine(page, line, ...row.typed)
    expect(page.tableData).toMatchObject([row.gives])
  },
)

test.each<[string, Typed, Typed, GoodsLine]>([
  ['stockManagament/initializationOrders', { amount: '60', price: '5' }, { count: '10' }, { amount: '50.00' }],
  ['wholeaseManagement/salesOrder', { count: '100000', amount: '3' }, { count: '200000' }, { amount: 6 }],
])(
  '%s: once a line is stored, another quantity costs its price, however little',
  async (folder, ...[first, then, gives]) => {
    const page = await openEditor(folder)
    await page.init()
    await enterLine(page, goods, first)
    await enterLine(page, page.tableData[0]!, then)
    expect(page.tableData).toMatchObject([gives])
  },
)

test.each(['pagesStock/stockInOrder', 'pagesStock/stockBookingOrder'])(
  '%s: nobody has agreed on the amount that the catalogue knows of new goods',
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
  '%s: all of a line costs what it did, however often it was counted, also where its price came rounded',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    page.settingForm.voucherQualityPeriod = false
    page.tableData = [{ ...goods, count: 480, price: 7.7083, amount: 3700 }]
    for (const count of ['4', '480']) await enterLine(page, page.tableData[0]!, { count })
    expect(money(page.tableData[0]!.amount)).toBe('3700.00')
  },
)

test('who asks for a price beside an amount of 0 that says nothing keeps the one that is there', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const line = { ...two, amount: 0 }
  page.tableData = [line]
  const popup = openLine(page, line)
  popup.agree()
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ price: '5.6000', amount: '11.20' }])
})

test('what was paid for goods without a price is still what they cost when their quantity is known on another day', async () => {
  for (const folder of ['pagesStock/stockBookingOrder', 'stockManagament/initializationOrders']) {
    const page = await openEditor(folder)
    await page.init()
    await enterLine(page, goods, { amount: '60' })
    await enterLine(page, page.tableData[0]!, { count: '12' })
    expect(page.tableData).toMatchObject([{ count: '12', price: '5.0000', amount: '60' }])
  }
})

test('who asks for the price that an amount gives has said no price', async () => {
  const page = await openEditor('stockManagament/initializationOrders')
  await page.init()
  for (const counts of [['1', '12'], ['12']]) {
    const popup = openLine(page, { ...goods, stockCost: 5 })
    const last = counts.pop()!
    for (const count of counts) await typeInto(popup, 'count', count)
    await typeInto(popup, 'amount', '60')
    popup.agree()
    await typeInto(popup, 'count', last)
    expect(await popup.changeValue('enter')).toMatchObject({ price: '5.0000', amount: '60' })
  }
})

test('who asks for the figures to agree once he has typed a price of 0 gives the goods away', async () => {
  const page = await openEditor('delivery/purchaseSupplier')
  await page.init()
  page.tableData = [two]
  const popup = openLine(page, two)
  await typeInto(popup, 'price', '0')
  popup.agree()
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ price: 0, amount: '0.00' }])
})

test('a line is stored once, although a code that comes in meanwhile puts its figures back', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const popup = openLine(page, goods)
  const putBack = popup.remember()
  const first = popup.changeValue('enter')
  putBack()
  await Promise.all([first, popup.changeValue('enter')])
  expect(page.tableData).toHaveLength(1)
})

test('keys that come after a tap on a figure that takes none change no other one', async () => {
  const page = await openEditor('stockManagament/otherIn')
  await page.init()
  const popup = openLine(page, goods)
  await typeInto(popup, 'count', '3')
  await typeInto(popup, 'amount', '1')
  expect([await popup.changeValue('enter'), popup.goodMsg.count]).toEqual([undefined, '3'])
  await typeInto(popup, 'price', '3.3', 'enter')
  expect(page.tableData).toMatchObject([{ count: '3', amount: '9.90' }])
  // nor does the tap itself take a quantity away
  await enterLine(page, page.tableData[0]!, { count: '', amount: [] })
  expect(page.tableData).toMatchObject([{ count: '3', amount: '9.90' }])
})
