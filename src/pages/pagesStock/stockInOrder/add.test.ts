import { describe, expect, test } from 'vitest'
import { getToday } from '@/common/date-helper'
import { APPROVE, type GoodsLine, SAVE, SAVED, type VoucherSettings } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { type SearchField, SearchForm, type SearchValues } from '@/lists/search-form'
import { overlay } from '@/platform/overlay'
import { SelectDocuments, SelectSupplier } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  type TypedValues,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import type StockInOrder from './add'

const desk = useStandInServer()

const header = {
  supplierId: '2001',
  merchantId: '111',
  warehouseId: '1111',
  purchaseId: '1',
  paymentTime: '2026-12-01',
}
const biscuit = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', supplierIds: '2001', ratio: 24 }

async function receipt(settings: VoucherSettings = {}, lines: GoodsLine[] = [], id = ''): Promise<StockInOrder> {
  await desk.sendCommand('settings', { voucherType: 'SL_STORE_IN', settings })
  const page = await openEditor<StockInOrder>('pagesStock/stockInOrder', id ? { id } : {})
  await page.init()
  if (!id) await page.apply({ header, lines })
  return page
}

const saveBody = async () =>
  (await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST').at(-1)?.body

describe('the values of a line after the user has typed', () => {
  test.each<[string, TypedValues, GoodsLine]>([
    ['3 at 2.50', { count: '3', price: '2.5' }, { count: '3', price: '2.5000', amount: '7.50', totalCount: '72.0000' }],
    ['a price with more than two decimals', { count: '3', price: '1.2346' }, { price: '1.2346', amount: '3.70' }],
    ['quantity and amount', { count: '3', amount: '100' }, { price: '33.3333', amount: '100.00' }],
    ['an amount for a large quantity', { count: '1000', amount: '123.45' }, { price: '0.1235', amount: '123.45' }],
    ['a small amount for a large quantity', { count: '30000', amount: '1' }, { price: '0.00003333', amount: '1.00' }],
    [
      'an amount, then free items',
      { count: '3', amount: '100', giftCount: '1' },
      { price: '33.3333', amount: '100.00' },
    ],
    [
      'price and amount without a quantity',
      { price: '2.5', amount: '10' },
      { count: '4.0000', price: '2.5', amount: '10.00' },
    ],
    ['only free items keep the price', { giftCount: '2', price: '5' }, { count: 0, giftCount: '2', price: '5' }],
    ['a quantity of 0', { count: '0', price: '5' }, { count: '0', price: '5', amount: '0.00' }],
    ['a new retail price of 0', { count: '1', salePrice2: '0' }, { salePrice2: 8 }],
    ['a new retail price', { count: '1', salePrice2: '9.9' }, { price: '4.0000', salePrice2: '9.9' }],
  ])('%s', async (_, typed, expected) => {
    const page = await receipt({ voucherQualityPeriod: 'false', improveNormalOrderPrice: '0' } as never)
    const { line } = await enterLine(page, { ...biscuit, purchasePrice: 4, activityPrice: -1, salePrice: 8 }, typed)
    expect(line).toMatchObject(expected)
    expect(page.totalAmount).toBe(Number(line.amount ?? 0))
    // the line shows the number of free items
    expect(page.getUnitText(line)).toBe(typed.giftCount ? `(24)[${typed.giftCount}.000]` : '(24)')
  })
})

test('a cleared quantity becomes 0 if free items are typed next, but returns on Enter', async () => {
  const seven = { ...biscuit, count: '7', price: '2', amount: '14.00', salePrice: 8, salePrice2: 0 }
  const page = await receipt({}, [seven])
  expect((await enterLine(page, seven, { count: '', giftCount: '2' })).line).toMatchObject({ count: 0, giftCount: '2' })
  expect((await enterLine(await receipt({}, [seven]), seven, { count: '' })).line).toMatchObject({
    count: '7',
    amount: '14.00',
    // the server may leave out the new retail price
    salePrice2: 8,
  })
})

test('typing the same quantity again keeps the amount, and twice the quantity doubles it', async () => {
  const stored = { ...biscuit, count: '1000', price: '0.1235', amount: '123.45' }
  const enter = async (count: string[]) => (await enterLine(await receipt({}, [stored]), stored, { count })).line.amount
  expect([await enter(['5', '']), await enter(['1', '1000']), await enter(['2000'])]).toEqual([
    ...['123.45', '123.45', '246.90'],
  ])
})

test('after a validation error, the typed price also applies to the next quantity', async () => {
  const page = await receipt({ voucherQualityPeriod: 'true', improveNormalOrderPrice: '0' } as never)
  const popup = openLinePopup(page, { ...biscuit, qualityPeriod: 30 })
  await typeIntoField(popup, 'price', '1.2346')
  await typeIntoField(popup, 'count', '3', 'enter')
  expect([overlay.toast, page.tableData]).toEqual(['请选择生产日期', []])
  popup.goodMsg.productTime = '2026-12-01'
  await typeIntoField(popup, 'count', '1000', 'enter')
  expect(page.tableData).toMatchObject([{ price: '1.2346', amount: '1234.60' }])
})

test('3 pieces at 2.50 cost 7.50 on the screen, in the save and after it', async () => {
  const page = await receipt()
  await enterLine(page, biscuit, { count: '3', price: '2.5' })
  const shownAs = () => [page.getColumnTexts(page.tableData[0]!).right, page.totals.map(total => total.text)[1]]
  expect(shownAs()).toEqual(['7.50', '7.50'])
  await page.saveOrder(SAVE)
  expect((await saveBody()).details).toMatchObject([{ count: '3', price: '2.5000', amount: '7.50' }])
  expect([page.state, ...shownAs()]).toEqual([SAVED, '7.50', '7.50'])
})

test('after a server task has approved a receipt, the user can make its prices the default ones', async () => {
  const page = await receipt({ storeInOrderChangePurchasePrice: 'true' } as never, [{ ...biscuit, count: '3' }])
  await page.saveOrder(SAVE)
  await desk.sendCommand('task', { on: 'audit', polls: 0 })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(await answerQuestion(false)).toBe('是否将本次明细中的商品采购进价调整为默认进货价')
})

test.each<{ what: string; goods: GoodsLine; typed: TypedValues; stored: boolean; price: unknown }>([
  {
    what: 'up to the limit',
    goods: { price: 5, hasFresh: false },
    typed: { count: '1', price: '5.5' },
    stored: true,
    price: '5.5000',
  },
  {
    what: 'above the limit',
    goods: { price: 5, hasFresh: false },
    typed: { count: '1', price: '5.51' },
    stored: false,
    price: 5,
  },
  {
    what: 'above the limit without a quantity',
    goods: { price: 5, hasFresh: false },
    typed: { price: '5.51' },
    stored: false,
    price: 5,
  },
  {
    what: 'weighed products have their own limit',
    goods: { price: 5, hasFresh: true },
    typed: { count: '1', price: '7.5' },
    stored: true,
    price: '7.5000',
  },
  {
    what: 'rounding a small amount to cents is no rise',
    goods: { price: 0.9, hasFresh: true },
    typed: { count: '0.05', price: '1.3' },
    stored: true,
    price: '1.3000',
  },
  {
    what: 'no limit without an old price',
    goods: { price: 0, hasFresh: false },
    typed: { count: '1', price: '99' },
    stored: true,
    price: '99.0000',
  },
])('limit for the rise of a price: $what', async ({ goods, typed, stored, price }) => {
  const result = await enterLine(await receipt(), { ...biscuit, purchasePrice: 4.9, ...goods }, typed)
  expect([result.stored, result.line.price]).toEqual([stored, price])
  if (!stored) expect(overlay.toast).toBe('该商品的采购单价高于进货价调整比例10%')
})

test('a typed amount returns if the price that was typed after it is rejected', async () => {
  const popup = openLinePopup(await receipt(), { ...biscuit, price: 5 })
  await typeIntoField(popup, 'amount', '60')
  await typeIntoField(popup, 'price', '50', 'enter')
  expect(await popup.changeValue('enter')).toMatchObject({ count: '12.0000', price: 5, amount: '60.00' })
  const wrong = openLinePopup(await receipt(), { ...biscuit, price: 5 })
  await typeIntoField(wrong, 'count', '12')
  await typeIntoField(wrong, 'amount', '24')
  await typeIntoField(wrong, 'price', '99', 'enter')
  expect(await wrong.changeValue('enter')).toMatchObject({ price: '2.0000', amount: '24.00' })
  const other = openLinePopup(await receipt(), { ...biscuit, price: 5 })
  await typeIntoField(other, 'amount', '48')
  await typeIntoField(other, 'count', '1', 'enter', '12')
  expect(await other.changeValue('enter')).toMatchObject({ count: '12', price: '4.0000', amount: '48.00' })
})

test('the price that replaces a rejected one stays if the user clears it or changes the quantity', async () => {
  const more = openLinePopup(await receipt(), { ...biscuit, price: 5 })
  await typeIntoField(more, 'price', '9')
  await typeIntoField(more, 'count', '1', 'enter', '12')
  expect(await more.changeValue('enter')).toMatchObject({ price: '5.0000', amount: '60.00' })
  const popup = openLinePopup(await receipt(), { ...biscuit, price: 5 })
  await typeIntoField(popup, 'price', '4')
  await typeIntoField(popup, 'count', '1')
  await typeIntoField(popup, 'price', '6', 'enter', '')
  expect(await popup.changeValue('enter')).toMatchObject({ price: '5.0000', amount: '5.00' })
})

test('without an order, the user is asked before a scanned product gets a second line', async () => {
  const page = await receipt({}, [{ ...biscuit, goodsItemId: '1043', count: 1 }])
  page.goAdd()
  const [question] = await Promise.all([answerQuestion(false), page.scanGoods('6901100000027')])
  expect(question).toBe('当前商品已存在,您确定要添加吗?')
})

describe('with purchase orders', () => {
  const order = (details: GoodsLine[], voucher = {}) =>
    desk.sendCommand('document', {
      voucherType: 'SL_PURCHASE_ORDER',
      voucher: { supplierId: '2003', merchantId: '111', warehouseId: '1112', state: 'AUDIT', ...voucher },
      details,
    })

  async function against(settings: VoucherSettings = {}) {
    const page = await receipt(settings, [{ ...biscuit, count: '1' }])
    const first = await order([{ goodsItemId: '1041', count: 10, price: 4, salePrice: 6 }])
    const second = await order([{ goodsItemId: '1043', count: 5, price: 8 }])
    const rows = [first, second].map(({ id, no }) => ({
      ...{ id, no, supplierId: '2003', supplierName: '金穗日化有限公司' },
      ...{ merchantId: '111', merchantName: '人民路店' },
      ...{ warehouseId: '1112', warehouseName: '货架仓' },
    }))
    const pick = async (yes: boolean) => {
      const picked = page.selectDkRow(page.headerRows[0]!)
      const { query, fields, values } = await answerDialog(SelectDocuments, rows)
      expect([query, values]).toMatchObject([{ state: 'AUDIT' }, { merchantId: '111', warehouseId: '1111' }])
      // the orders must belong to the chosen organisation
      const search = new SearchForm(fields as SearchField[], { initialValues: values as SearchValues })
      expect(search.fields.filter(field => !search.isFieldEnabled(field)).map(({ idKey }) => idKey)).toEqual([
        'merchantId',
      ])
      expect(await answerQuestion(yes)).toBe('切换订货单会清空单据明细，是否确认切换？')
      await picked
    }
    return { page, pick, numbers: [first.no, second.no] }
  }

  test('header, orders and lines change together, or not at all', async () => {
    const { page, pick, numbers } = await against()
    await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', reply: { status: 500, message: '订货单已关闭' } })
    const refused = page.selectDkRow(page.headerRows[0]!)
    await answerDialog(SelectDocuments, [
      { id: '1', no: '1', supplierId: '2003', merchantId: '111', warehouseId: '1112' },
    ])
    await refused
    expect([overlay.toast, page.form.supplierId, page.tableData.length]).toEqual(['订货单已关闭', '2001', 1])

    await pick(false)
    expect([page.form.orderInfos, page.form.warehouseId]).toEqual([undefined, '1111'])
    await pick(true)
    expect(page.form).toMatchObject({ supplierName: '金穗日化有限公司', warehouseId: '1112', locationManage: 1 })
    expect(page.settingForm.supPriceSetting).toBe('STOCK_COST')
    expect(page.headerRows[0]!.getValue?.(page)).toBe(numbers.join('\n'))
    expect(page.tableData).toMatchObject([
      { purchaseCount: 10, count: 0, totalCount: 0, price: 4, oldPrice: 4, salePrice2: 6 },
      { purchaseCount: 5, count: 0, totalCount: 0, price: 8, oldPrice: 8 },
    ])

    await page.saveOrder(SAVE)
    expect([page.state, page.tableData.length, page.totals[0]?.text]).toEqual([SAVED, 2, '0.000'])
    const again = await receipt({}, [], page.selectId)
    expect(again.headerRows[0]!.getValue?.(again)).toBe(numbers.join('\n'))
  })

  test("without permission to read the supplier, the orders still set the lines and the supplier's name", async () => {
    const { page, pick } = await against()
    await desk.sendCommand('on', { path: 'base/suppliers', reply: { status: 500, message: '没有权限' } })
    await pick(true)
    expect(page.form).toMatchObject({ supplierId: '2003', supplierName: '金穗日化有限公司', paymentTime: '' })
    expect(page.tableData).toHaveLength(2)
  })

  test('scanning a product of two orders opens the line that has no quantity yet', async () => {
    const page = await receipt({ voucherQualityPeriod: 'false' } as never)
    const place = { supplierId: '2003', merchantId: '111', warehouseId: '1111', warehouseName: '门店仓' }
    const orders = [await order([{ goodsItemId: '1043', count: 10 }]), await order([{ goodsItemId: '1043', count: 5 }])]
    const picked = page.selectDkRow(page.headerRows[0]!)
    await answerDialog(
      SelectDocuments,
      orders.map(({ id, no }) => ({ id, no, ...place })),
    )
    await picked
    page.goAdd()
    // a part of the code opens that line, too; once all lines have a quantity, it opens the first one again
    for (const [code, count] of [
      ['6901100000027', '8'],
      ['0000027', '5'],
      ['0000027', '10'],
    ] as const) {
      const scanned = page.scanGoods(code)
      const dialog = await waitForDialog(ControlGood)
      const popup = dialog.props.popup as ReturnType<StockInOrder['control']>
      await typeIntoField(popup, 'count', count)
      dialog.close(await popup.changeValue('enter'))
      await scanned
    }
    expect(page.tableData).toMatchObject([{ count: '10' }, { count: '5' }])
  })

  test("if a warehouse has been renamed, the order's batch method is used as a key; a centre id of 0 is ignored", async () => {
    const page = await receipt()
    const { id, no } = await order([{ goodsItemId: '1041', count: 10, price: 4 }])
    const picked = page.selectDkRow(page.headerRows[0]!)
    const warehouseBatchOutWay = { key: 'BO', text: '按指定批次自由选择' }
    const place = { merchantId: '111', warehouseId: '1113', warehouseName: '旧名', warehouseBatchOutWay }
    await answerDialog(SelectDocuments, [{ id, no, supplierId: '2003', centreId: '0', ...place }])
    await picked
    expect(page.form).toMatchObject({ warehouseId: '1113', warehouseBatchOutWay: 'BO' })
    expect(page.getProductPickerFilters()).not.toHaveProperty('centreId')
  })

  test('the full ordered quantity costs the amount of the order, although its price is rounded', async () => {
    const page = await receipt({ voucherQualityPeriod: 'false' } as never)
    const { id, no } = await order([
      { goodsItemId: '1041', count: 480, price: 7.7083, amount: 3700 },
      // the quantity that is still to come, with the amount of the whole order
      { goodsItemId: '1043', count: 4, price: 5, amount: 50 },
    ])
    const picked = page.selectDkRow(page.headerRows[0]!)
    await answerDialog(SelectDocuments, [{ id, no, supplierId: '2003', merchantId: '111', warehouseId: '1112' }])
    await picked
    // rounding the amount of the first 4 doesn't change the price
    for (const count of ['4', '480']) await enterLine(page, page.tableData[0]!, { count })
    await enterLine(page, page.tableData[1]!, { count: '4' })
    expect(page.tableData.map(line => page.getColumnTexts(line))).toEqual([
      { left: '480.000', middle: '7.7083', right: '3700.00' },
      { left: '4.000', middle: '5.0000', right: '20.00' },
    ])
    // the server may round the price to four decimals; the exact price then follows from the amount for 240 pieces
    await enterLine(page, page.tableData[0]!, { count: '240' })
    page.tableData = page.tableData.map(line => ({ ...line, price: '7.7083', oldPrice: '7.7083' }))
    // a user who types the displayed price means the exact one
    await enterLine(page, page.tableData[0]!, { price: ['8', '7.7083'], count: '480' })
    expect(page.tableData[0]).toMatchObject({ amount: '3700.00' })
    // a typed price replaces the price of the order
    await enterLine(page, page.tableData[0]!, { count: '4', price: '7' })
    await enterLine(page, page.tableData[0]!, { count: '480' })
    expect(page.tableData[0]).toMatchObject({ amount: '3360.00' })
    // even if one piece costs the same in cents
    await enterLine(page, page.tableData[0]!, { count: '1', price: '7.71' })
    await enterLine(page, page.tableData[0]!, { count: '480' })
    expect(page.tableData[0]).toMatchObject({ price: '7.7100', amount: '3700.80' })
    // an amount from an invoice that differs by some cents stays if the quantity is typed again
    await enterLine(page, page.tableData[0]!, { amount: '3699.98' })
    await enterLine(page, page.tableData[0]!, { count: '480' })
    expect(page.tableData[0]).toMatchObject({ price: '7.7083', amount: '3699.98' })
  })

  test('the price of free items is not used for other lines of the same product', async () => {
    const page = await receipt({ voucherQualityPeriod: 'false' } as never)
    const given = { goodsItemId: '1043', count: 2, price: 0 }
    const { id, no } = await order([given, { ...given, count: 10, price: 4 }])
    const picked = page.selectDkRow(page.headerRows[0]!)
    await answerDialog(SelectDocuments, [{ id, no, supplierId: '2003', merchantId: '111', warehouseId: '1112' }])
    await picked
    const goods = { ...biscuit, purchasePrice: 9, stockCost: 9, salePrice: 12 }
    const { line } = await enterLine(page, { ...goods, goodsItemId: '1043' }, { count: '3' })
    // the order has no new retail price, so it starts as the current one
    expect(line).toMatchObject({ price: '4.0000', salePrice2: 12 })
    await enterLine(page, goods, { count: '1', price: '0' })
    expect((await enterLine(page, goods, { count: '3' })).line.price).toBe('9.0000')
  })

  test('only ordered products can be received, up to their ordered quantity, unless the settings allow more', async () => {
    const { page, pick } = await against()
    await pick(true)
    page.goAdd()
    await page.scanGoods('不在单内')
    expect([overlay.toast, page.isLookupLimitedToLines, page.canShowSearchButton]).toEqual([
      '未查询到商品：不在单内',
      true,
      true,
    ])
    const [ordered] = page.tableData
    // even if other products are allowed, an ordered product first opens its own line, whether or not that has free items
    page.editGood(0, { ...ordered, giftCount: 2 })
    for (const storeInOrderPurchaseGoodsAdd of [false, true]) {
      await page.apply({ settings: { storeInOrderPurchaseGoodsAdd } })
      const scan = page.scanGoods(ordered!.code)
      const popup = (await answerDialog(ControlGood)).popup as LinePopup
      popup.focusInitialField()
      expect(popup).toMatchObject({ operation: { index: 0 }, focusKey: 'count' })
      await scan
    }

    const first = (page: StockInOrder) => page.tableData[0]!
    page.editGood(0, { productTime: getToday(), ...ordered })
    expect((await enterLine(page, first(page), { count: '10.5' })).stored).toBe(false)
    expect(overlay.toast).toBe('入库数量不能大于订货单订货数量')
    expect(page.getLineColourClass(page.tableData[0]!)).toBe('missing')
    await enterLine(page, first(page), { count: '9' })
    expect(page.getLineColourClass(page.tableData[0]!)).toBe('differs')
    await enterLine(page, first(page), { count: '10' })
    expect([
      page.getLineColourClass(page.tableData[0]!),
      page.canDeleteLine(ordered!),
      page.canDeleteLine(biscuit),
    ]).toEqual(['complete', false, true])

    const free = await against({
      purchaseStoreInGtPurchaseCount: 'true',
      storeInOrderPurchaseGoodsAdd: 'true',
      storeInOrderPurchaseGoodsDelete: 'true',
    })
    await free.pick(true)
    free.page.editGood(0, { productTime: getToday(), ...first(free.page) })
    expect((await enterLine(free.page, first(free.page), { count: '10.5' })).stored).toBe(true)
    expect([free.page.isLookupLimitedToLines, free.page.canDeleteLine(ordered!)]).toEqual([false, true])

    // no code would find a deleted line again, so the question doesn't depend on the settings
    const strict = await against({ storeInOrderPurchaseGoodsAdd: 'false' })
    await strict.pick(true)
    const line = first(strict.page)
    await Promise.all([strict.page.deleteOne(line), answerQuestion(false)])
    expect(strict.page.tableData).toContain(line)
  })

  test('another supplier removes the orders and their lines', async () => {
    const { page, pick } = await against()
    await pick(true)
    const row = page.headerRows[1]!
    const supplier = { id: '2005', no: 'G0005', name: '青禾百货', balanceMode: 'CASH', storeInPrice: '' }
    const picked = page.selectDkRow(row)
    await answerDialog(SelectSupplier, supplier)
    expect(await answerQuestion(true)).toBe('切换供应商会清空单据明细，是否确认切换?')
    await picked
    expect(page.form).toMatchObject({ supplierName: '青禾百货', paymentTime: getToday(), orderInfos: '' })
    expect([page.tableData.length, page.isLookupLimitedToLines]).toEqual([0, false])
  })
})

test('a save merges equal lines, and asks about lines without a quantity', async () => {
  const line = { ...biscuit, price: 5, productTime: '2026-01-01' }
  const page = await receipt({ storeInOrderMerge: 'true' } as never, [
    { ...line, count: '2', giftCount: '1', amount: '10.00' },
    { ...line, count: '3', giftCount: 0, amount: '15.00' },
    { ...line, count: '1', amount: '5.00', productTime: '2026-02-01' },
    { ...line, count: '1', amount: '5.00', locationId: '7' },
    { ...biscuit, count: 0, giftCount: '1' },
    { ...biscuit, goodsItemId: '1042', count: 0, purchaseCount: 4 },
    { ...biscuit, goodsItemId: '1043', name: '空行', count: '0' },
  ])
  const save = page.saveOrder(SAVE)
  expect(await answerDialog(GoodsNoCount, true)).toMatchObject({ title: '采购', tableData: [{ name: '空行' }] })
  await save
  expect((await saveBody()).details.map((sent: GoodsLine) => [sent.count, sent.giftCount, sent.amount])).toEqual([
    [5, 1, 25],
    ['1', undefined, '5.00'],
    ['1', undefined, '5.00'], // another location
    [0, '1', undefined],
    [0, undefined, undefined], // ordered, but not received
  ])
})
