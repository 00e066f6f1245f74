import { describe, expect, test } from 'vitest'
import { APPROVE, EDITING, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LineField } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import { getDeliveryModeAndPrice } from '@/rules/delivery-mode'
import { SelectCustomer, SelectSupplier, SelectWarehouse } from '@/select-model'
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
import type { CollectEdit } from './collect-edit'

const desk = useStandInServer()

const header = { title: '周末备货', merchantId: '111', warehouseId: '1111', purchaseId: '3001' }
const goods: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', deliveryMode: 3 }
const delivered: GoodsLine = { ...goods, goodsDeliveryMode: 1, centreName: '城北配送中心' }
const bought: GoodsLine = { ...goods, goodsDeliveryMode: 2, supplierId: '1', supplierName: '青禾' }

const families = { 订货采集: 'stockBookingSumOrder', 退货采集: 'stockOutSumOrder' }

async function createFilledDocument(family: keyof typeof families, lines: GoodsLine[] = []) {
  const page = await openEditor<CollectEdit>(`pagesStock/${families[family]}`)
  await page.init()
  await page.apply({ header, lines })
  return page
}

async function openPopup(family: keyof typeof families, item: GoodsLine, index = 0) {
  const page = await createFilledDocument(family, index === NEW_LINE ? [] : [item])
  const popup = openLinePopup(page, item)
  const type = (key: LineField, ...texts: string[]) => typeIntoField(popup, key, ...texts)
  const choose = (label: string) => popup.openPicker(popup.getLineTexts().find(choice => choice.label === label)!)
  return { page, popup, type, choose }
}

test.each<{ goods: GoodsLine; usual: unknown; mode?: number; price: string }>([
  { goods: { deliveryMode: 1, deliveryPrice: 4.4, purchasePrice: 4 }, usual: 2, mode: 1, price: '4.4000' },
  { goods: { deliveryMode: 2, deliveryPrice: 4.4, purchasePrice: 4 }, usual: 1, mode: 2, price: '4.0000' },
  { goods: { deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4 }, usual: 1, mode: 1, price: '4.4000' },
  { goods: { deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4.12345 }, usual: 2, mode: 2, price: '4.1235' },
  { goods: { deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4 }, usual: '', price: '4.0000' },
  { goods: { deliveryMode: 1 }, usual: 2, mode: 1, price: '0.0000' },
])(
  'product $goods with the default mode $usual starts in mode $mode at $price',
  ({ goods, usual, mode: goodsDeliveryMode, price }) =>
    expect(getDeliveryModeAndPrice(goods, usual)).toEqual({ goodsDeliveryMode, price }),
)

describe('quantity, price and amount of a line', () => {
  const four = { ...bought, count: '4', price: '2.5000', amount: '10.00' }
  test.each<{ what: string; line?: GoodsLine; typed: TypedValues; expectedLine: GoodsLine }>([
    {
      what: 'the price stays although the amount is rounded',
      line: { ...four, price: '1.2345' },
      typed: { count: '3' },
      expectedLine: { price: '1.2345', amount: '3.70' },
    },
    {
      what: 'decimals stay as typed',
      typed: { count: ['1', '1.', '1.5'] },
      expectedLine: { count: '1.5', price: '2.5000', amount: '3.75' },
    },
    {
      what: 'a typed amount changes the price',
      typed: { amount: ['', '2', '20'] },
      expectedLine: { count: '4', price: '5.0000', amount: '20' },
    },
    { what: 'an amount of 0 makes the product free', typed: { amount: '0' }, expectedLine: { price: 0, amount: '0' } },
    {
      what: 'a missing quantity is calculated from the amount',
      line: { ...four, count: 0 },
      typed: { amount: ['7', '7.', '7.5'] },
      expectedLine: { count: '3.0000', price: '2.5000' },
    },
    {
      what: 'the old quantity returns if the field is left empty',
      typed: { count: '' },
      expectedLine: { count: '4', price: '2.5000', amount: '10.00' },
    },
    {
      what: 'a typed quantity of 0 keeps the price',
      typed: { count: '0' },
      expectedLine: { count: '0', price: '2.5000', amount: '0.00' },
    },
  ])('$what', async ({ line = four, typed, expectedLine }) => {
    for (const family of ['订货采集', '退货采集'] as const) {
      const page = await createFilledDocument(family, [line])
      await enterLine(page, line, typed)
      expect(page.tableData).toMatchObject([expectedLine])
    }
  })

  test.each([
    ['20', four],
    // the supplier's price can be the same as the current one
    ['12', { ...four, price: 3, amount: '12.00' }],
  ])('a supplier who is chosen after an amount of %s was typed sets a new price', async (amount, line) => {
    const { page, type, choose } = await openPopup('订货采集', line)
    await type('amount', amount)
    await Promise.all([
      choose('供货机构'),
      answerDialog(SelectSupplier, { supplierId: '7', supplierName: '金穗', purchasePrice: 3 }),
    ])
    await type('count', '5', 'enter')
    expect(page.tableData).toMatchObject([{ count: '5', price: '3.0000', amount: '15.00' }])
  })

  test.each([
    ['2.5000', '10.00'],
    ['0.0000', '0.00'],
  ])(
    'a supplier or centre without a price restores the original price of %s, not the price of the previous one',
    async (price, amount) => {
      const content = [5, null].map(deliveryPrice => ({ centreName: String(deliveryPrice), deliveryPrice }))
      await desk.sendCommand('on', { path: 'selectGoodsCentres', reply: { status: 2000, content }, times: 4 })
      const page = await createFilledDocument(
        '订货采集',
        [four, { ...four, ...delivered }].map(line => ({ ...line, price, amount })),
      )
      for (const at of [0, 1]) {
        const popup = openLinePopup(page, page.tableData[0]!)
        const choice = popup.getLineTexts().find(({ label }) => label === '供货机构')!
        const supplier = { supplierId: '7', supplierName: '金穗', purchasePrice: [50, null][at] }
        await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, supplier)])
        await popup.changeValue('enter')
        const other = openLinePopup(page, page.tableData[1]!)
        await Promise.all([
          other.openPicker(other.getLineTexts()[2]!),
          answerDialog(SelectCustomer, { value: String(at) }),
        ])
        await other.changeValue('enter')
      }
      expect(page.tableData).toMatchObject([
        { price, amount },
        { price, amount },
      ])
    },
  )

  test('another delivery mode has its own price; changing back restores the typed amount', async () => {
    const { page, popup, type, choose } = await openPopup('订货采集', { ...four, deliveryPrice: 3 })
    await type('amount', '20')
    for (const value of ['0', '1']) await Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value })])
    await type('count', '5')
    expect(popup.goodMsg).toMatchObject({ price: '4.0000', amount: '20' })
    await Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value: '0' })])
    await type('count', '10', 'enter')
    expect(page.tableData).toMatchObject([{ price: '3.0000', amount: '30.00' }])
  })

  test('changing the delivery mode sets the price of the new mode at once', async () => {
    const { page, popup, type, choose } = await openPopup(
      '订货采集',
      { ...goods, deliveryPrice: 3, purchasePrice: 4, supplierName: '青禾' },
      -1,
    )
    const turn = (value: string) => Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value })])
    await type('count', '10')
    await turn('0')
    expect(popup.goodMsg).toMatchObject({ price: 3, amount: '30.00' })
    await turn('1')
    expect(popup.goodMsg).toMatchObject({ price: '4.0000', amount: '40.00' })
    await popup.changeValue('enter')
    // later, only the distribution centre delivers the product
    page.tableData = [{ ...page.tableData[0]!, deliveryMode: 1 }]
    const again = openLinePopup(page, page.tableData[0]!)
    expect(again.goodMsg).toMatchObject({ goodsDeliveryMode: 1, price: 3, amount: '30.00' })
  })

  test('a cleared amount stays empty until the next key', async () => {
    const { popup, type } = await openPopup('订货采集', four)
    await type('amount', '')
    expect(popup.typedText).toBe('')
  })

  test.each<{ family: keyof typeof families; asked: number; one: string; many: string }>([
    { family: '订货采集', asked: 4.125, one: '4.13', many: '412.50' },
    { family: '退货采集', asked: 0.0149, one: '0.01', many: '1.49' },
  ])(
    '$family: with a supplier price of $asked, one piece costs $one and a hundred cost $many',
    async ({ family, asked: purchasePrice, one: amount, many }) => {
      const { page, popup, choose } = await openPopup(family, { ...four, count: '1' })
      await Promise.all([
        choose('供货机构'),
        answerDialog(SelectSupplier, { supplierId: '7', supplierName: '金穗', purchasePrice }),
      ])
      expect(popup.goodMsg).toMatchObject({ price: purchasePrice, amount })
      await popup.changeValue('enter')
      expect(page.tableData).toMatchObject([{ supplierId: '7', supplierName: '金穗', amount }])
      await enterLine(page, page.tableData[0]!, { count: '100' })
      expect(page.tableData).toMatchObject([{ price: purchasePrice.toFixed(4), amount: many }])
    },
  )
})

test('choosing a supplier or centre without a price keeps a typed price, but no supplier gets the price of a centre', async () => {
  await desk.sendCommand('on', {
    path: 'selectGoodsCentres',
    reply: { status: 2000, content: [{ centreId: '9', centreNo: 'C9', centreName: '城北' }] },
  })
  const { popup: own, choose: turn } = await openPopup('订货采集', { ...bought, price: 5, deliveryPrice: 0 })
  await Promise.all([turn('供货机构'), answerDialog(SelectSupplier, { supplierName: '金穗', purchasePrice: 50 })])
  await Promise.all([turn('本次模式'), answerDialog(SelectCustomer, { value: '0' })])
  await Promise.all([turn('供货机构'), answerDialog(SelectCustomer, { value: '0' })])
  const centre = { centreId: '9', centreNo: 'C9', centreName: '城北' }
  expect(own.goodMsg).toMatchObject({ goodsDeliveryMode: 1, ...centre, price: 5, deliveryPrice: 0 })

  const byCentre = { ...delivered, count: '10', price: 5, amount: 50, newPurchasePrice: 4 }
  const { popup, type, choose } = await openPopup('订货采集', byCentre)
  const supply = (purchasePrice?: number) =>
    Promise.all([
      choose('供货机构'),
      answerDialog(SelectSupplier, { supplierId: '7', supplierName: '金穗', purchasePrice }),
    ])
  await Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value: '1' })])
  expect(popup.goodMsg).toMatchObject({ price: 5, amount: '50.00' })
  await supply(0)
  expect(popup.goodMsg).toMatchObject({ supplierName: '金穗', price: 4, amount: '40.00' })
  await type('amount', '60')
  await supply()
  expect(popup.goodMsg).toMatchObject({ price: '6.0000', amount: '60' })
  await supply(3)
  expect(popup.goodMsg).toMatchObject({ price: 3, amount: '30.00' })

  // a typed price or amount also returns after the user has only looked at the price of a distribution centre
  for (const [field, typed, expectedLine] of [
    ['price', '6', { price: '6', amount: '60.00' }],
    ['amount', '60', { price: '6.0000', amount: '60' }],
  ] as const) {
    const other = await openPopup('订货采集', { ...bought, supplierName: '', count: '10', purchasePrice: 4 })
    const turn = (value: string) => Promise.all([other.choose('本次模式'), answerDialog(SelectCustomer, { value })])
    await other.type(field, typed)
    for (const value of ['0', '1']) await turn(value)
    await Promise.all([other.choose('供货机构'), answerDialog(SelectSupplier, { supplierName: '金穗' })])
    expect(other.popup.goodMsg).toMatchObject(expectedLine)
  }
})

test('a line needs a delivery mode and, without a distribution centre, a supplier; a centre sets its own price', async () => {
  const { page, popup, type, choose } = await openPopup('退货采集', { ...goods, purchasePrice: 4 }, NEW_LINE)
  popup.goodMsg.goodsDeliveryMode = undefined
  await type('count', '3', 'enter')
  expect(overlay.toast).toBe('请选择采集配送模式')
  await Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value: '1' })])
  await type('price', 'enter')
  expect(overlay.toast).toBe('请选择供应商')
  await Promise.all([choose('本次模式'), answerDialog(SelectCustomer, { value: '0' })])
  expect([popup.focusKey, popup.visibleFields[1]?.isEditable]).toEqual(['count', false])

  const centres = choose('供货机构')
  const { valueList } = (await answerDialog(SelectCustomer, { value: '0' })) as { valueList: { text: string }[] }
  await centres
  expect(valueList[0]?.text).toBe(popup.goodMsg.centreName)
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ goodsDeliveryMode: 1, centreName: valueList[0]?.text, count: '3' }])
  const [{ price, deliveryPrice } = {}] = page.tableData
  expect(Number(price)).not.toBe(4)
  expect(Number(deliveryPrice)).toBe(Number(price))
})

test('if the distribution centres cannot be loaded, the user sees an error instead of an empty list', async () => {
  await desk.sendCommand('on', { path: 'selectGoodsCentres', reply: { status: 500, message: '查询超时' }, times: 2 })
  const { choose } = await openPopup('退货采集', delivered)
  await choose('供货机构')
  expect(overlay.toast).toBe('查询超时')
})

test('lines of a distribution centre count in the total quantity, but not in the total amount', async () => {
  const page = await createFilledDocument('退货采集', [
    { ...delivered, count: '3', price: '2', amount: '6.00' },
    { ...bought, count: '2', price: '5', amount: '10.00' },
    { ...bought, count: '0.3', price: '0.1', amount: '0.03' },
  ])
  const totals = [
    { label: '数量合计', text: '5.300' },
    { label: '金额合计', text: '10.03' },
  ]
  expect(page.totals).toEqual(totals)
  await page.saveOrder(SAVE)
  const { voucher } = (await desk.getRequests('vouchers/create')).find(request => request.method === 'POST')?.body ?? {}
  expect(voucher).toMatchObject({ count: 5.3, amount: 10.03, platform: 'XCX', state: 'NOAUDIT' })
  expect([page.state, page.totals]).toEqual([SAVED, totals])
  expect(page.form).toMatchObject({ count: 5.3, amount: 10.03 })
})

test('an order asks about lines without a quantity before an approval, a return before a save', async () => {
  // the server sends an amount of 0 if nobody has entered one
  const lines = [
    { ...bought, count: '1', price: '5', amount: 0 },
    { ...delivered, count: 0 },
  ]
  const order = await createFilledDocument('订货采集', lines)
  await order.saveOrder(SAVE)
  expect([order.state, order.tableData.length]).toEqual([SAVED, 2])
  const sent = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')?.body.details
  expect(sent).toMatchObject([{ amount: 5 }, { count: 0, amount: 0 }])
  const audit = order.saveOrder(APPROVE)
  expect((await answerDialog(GoodsNoCount, true)).title).toBe('订货')
  expect(await answerQuestion(true)).toContain('确定审核')
  await audit
  expect([order.state, order.tableData.length]).toEqual([READ_ONLY, 1])

  const back = await createFilledDocument('退货采集', lines)
  await Promise.all([back.saveOrder(SAVE), answerDialog(GoodsNoCount)])
  expect([back.state, back.selectId]).toEqual([EDITING, ''])
})

test('another warehouse clears the lines of an order after a question, but not those of a return', async () => {
  const pick = async (page: CollectEdit, id: string) => {
    const row = page.headerRows.find(row => row.label === '采集仓库')
    if (row)
      await Promise.all([page.selectDkRow(row), answerDialog(SelectWarehouse, { id, name: '仓', locationManage: 2 })])
  }
  const order = await createFilledDocument('订货采集', [bought])
  await pick(order, '1111')
  expect(order.tableData).toHaveLength(1)
  await Promise.all([pick(order, '1114'), answerQuestion(true)])
  expect([order.tableData.length, order.form.warehouseId]).toEqual([0, '1114'])

  const back = await createFilledDocument('退货采集', [bought])
  await pick(back, '1114')
  expect([back.tableData.length, back.form.warehouseId, back.getWarehousesRequiringLocation()]).toEqual([1, '1114', []])
})
