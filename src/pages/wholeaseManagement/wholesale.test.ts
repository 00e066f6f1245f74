import { describe, expect, test, vi } from 'vitest'
import { toNumber } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import { APPROVE, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectClientele } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import {
  adaptPricePlanForOrders,
  type CustomerPricePlan,
  calculatePlanPrices,
  calculatePlanPricesForLine,
  createPricePlanFromReply,
} from './plan-prices'
import salesList from './salesOrder/index'
import type { WholesaleEdit } from './wholesale-edit'

const desk = useStandInServer()

const option = (key: string) => ({ key, text: '' })
const goods: GoodsLine = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', brandId: '401' },
  ...{ wholesalePrice1: 10.333, wholesalePrice2: 9.99, wholesalePrice4: 8, vipPrice4: 7, stockCost: 2.3, costPrice: 2 },
  ...{ wholesalePointVal1: 6, wholesalePointVal2: 5, vipPoint4: 3, price: 4 },
}

describe('the price from a price plan', () => {
  const ladder = JSON.stringify([
    { start: '1', end: '9', price: 'WHOLESALE_PRICE1', pointType: 'WHOLESALE_PRICE1' },
    { start: '10', end: '99', price: 'WHOLESALE_PRICE2', pointType: 'WHOLESALE_PRICE2' },
    { start: '50', end: '60', price: 'WHOLESALE_PRICE4' },
  ])
  const brands = JSON.stringify([
    { id: 401, type: 'MEMBER_PRICE4', pointType: 'MEMBER_PRICE4' },
    { id: '401', type: 'WHOLESALE_PRICE1' },
    { id: '402', calcValue: 10, addPriceType: 'ADD' },
    { id: '403', type: 'COST_PRICE', calcValue: '10', addPriceType: 'RATE', wipeType: 'JIAO_ROUND' },
  ])
  const by = (appoint: string, discount: unknown = 100, more: object = {}): CustomerPricePlan =>
    createPricePlanFromReply({ customer: { discount } as never, plan: { appoint: option(appoint), ...more } })
  const raised = (appoint: string, calcValue: number, addPriceType: string, wipeType = '') =>
    by(appoint, 100, { calcValue, addPriceType, wipeType })
  const steps = by('MEMBER_PRICE4', 95, { type: option('LADDER'), ladder })
  // tiers for products that are sold by weight, the highest one first
  const fine = by('MEMBER_PRICE4', 100, {
    type: option('LADDER'),
    ladder: JSON.stringify([
      { start: 1, end: null, price: 'WHOLESALE_PRICE4' },
      { start: 0.5, end: 0.75, price: 'WHOLESALE_PRICE2' },
    ]),
  })
  const ofBrand = by('WHOLESALE_PRICE4', null, {
    type: option('BRAND'),
    ladder: brands,
    pointType: option('NORMAL_POINT'),
  })

  test.each<[string, CustomerPricePlan, GoodsLine, GoodsLine]>([
    [
      'a discounted price isn’t rounded',
      by('WHOLESALE_PRICE1', 95),
      {},
      { referPrice: 10.333, price: 9.81635, discount: 95 },
    ],
    ['a discount of 0 means that there is none', by('WHOLESALE_PRICE1', 0), {}, { price: 10.333, discount: 100 }],
    ['wholesale price 4', by('WHOLESALE_PRICE4'), {}, { price: 8 }],
    [
      'invalid JSON for the rules',
      by('WHOLESALE_PRICE1', 100, { type: option('BRAND'), ladder: '{' }),
      {},
      { price: 10.333 },
    ],
    ['a surcharge in percent, rounded to 0.1', raised('WHOLESALE_PRICE2', 10, 'RATE', 'JIAO_ROUND'), {}, { price: 11 }],
    ['a surcharge in yuan, rounded to 1', raised('COST_PRICE', 0.5, 'ADD', 'YUN_ROUND'), {}, { price: 3 }],
    ['half a cent is rounded up', raised('COST_PRICE', 0.005, 'ADD', 'FEN_ROUND'), { stockCost: 1 }, { price: 1.01 }],
    ['the price never becomes negative', raised('WHOLESALE_PRICE2', -120, 'RATE'), {}, { price: 0 }],
    [
      'without a surcharge, nothing is rounded',
      raised('WHOLESALE_PRICE1', 0, 'ADD', 'YUN_ROUND'),
      {},
      { price: 10.333 },
    ],
    ['the first rule for the brand applies', ofBrand, {}, { price: 7, pointType: 'MEMBER_PRICE4', pointVal: 3 }],
    ['a rule for the brand without a price', ofBrand, { brandId: '402' }, { price: 8, pointType: 'NORMAL_POINT' }],
    ['a rule for the brand with a surcharge', ofBrand, { brandId: '403' }, { price: 2.5 }],
    ['a brand without a rule', ofBrand, { brandId: '409' }, { price: 8 }],
    ['in orders, the last rule for the brand applies', adaptPricePlanForOrders(ofBrand), {}, { price: 10.333 }],
    ['orders ignore surcharges', adaptPricePlanForOrders(ofBrand), { brandId: '403' }, { price: 2.3 }],
    [
      'orders ignore the general surcharge, too',
      adaptPricePlanForOrders(raised('WHOLESALE_PRICE2', 10, 'RATE')),
      {},
      { price: 9.99 },
    ],
    ['quantity tiers, but no quantity yet', steps, {}, { price: 6.65 }],
    ['the first tier includes 9', steps, { count: '9' }, { price: 9.82, pointVal: 6 }],
    ['the second tier begins with 10', steps, { count: '10' }, { referPrice: 9.99, price: 9.49, pointVal: 5 }],
    ['if two tiers match, the last one applies', steps, { count: '50' }, { referPrice: 8, price: 7.6 }],
    ['a tier price below one cent isn’t rounded', steps, { count: '50', wholesalePrice4: 0.004 }, { price: 0.0038 }],
    ['between two tiers, the lower one applies', steps, { count: '9.5' }, { referPrice: 10.333 }],
    ['between two tiers with decimals', fine, { count: '0.9' }, { referPrice: 9.99 }],
    ['below the first tier', fine, { count: '0.4' }, { referPrice: 7 }],
    ['in a tier without an end', fine, { count: '5000' }, { referPrice: 8 }],
    [
      'a price isn’t rounded to 0',
      raised('COST_PRICE', 10, 'RATE', 'JIAO_ROUND'),
      { stockCost: 0.04 },
      { price: 0.044 },
    ],
    ['above the last tier', steps, { count: '100' }, { referPrice: 7, price: 6.65 }],
  ])('%s', (_, plan, line, expected) => {
    expect(calculatePlanPricesForLine(plan, { ...goods, ...line })).toMatchObject(expected)
  })

  test('each kind of price and deduction rate has its own field in the product', () => {
    const prices = {
      ...{ LATEST_PRICE: 'latestPrice', SALE_PRICE: 'salePrice', COST_PRICE: 'costPrice' },
      ...{ PURCHASE_PRICE: 'purchasePrice', NEW_PURCHASE_PRICE: 'newPurchasePrice' },
      ...{ NEW_PURCHASE_COST_PRICE: 'newPurchaseCostPrice' },
    }
    const rates = { NORMAL_POINT: 'normalPointVal', SPECIAL_POINT: 'specialPointVal' }
    for (const n of [1, 2, 3, 4]) {
      Object.assign(prices, { [`WHOLESALE_PRICE${n}`]: `wholesalePrice${n}`, [`MEMBER_PRICE${n}`]: `vipPrice${n}` })
      Object.assign(rates, { [`WHOLESALE_PRICE${n}`]: `wholesalePointVal${n}`, [`MEMBER_PRICE${n}`]: `vipPoint${n}` })
    }
    const fields = [...Object.values(prices), ...Object.values(rates)]
    const product = Object.fromEntries(fields.map((field, index) => [field, index + 1]))
    for (const [kind, field] of Object.entries(prices))
      expect(calculatePlanPrices(by(kind), product)).toMatchObject({ price: product[field] })
    for (const [kind, field] of Object.entries(rates)) {
      const plan = by('SALE_PRICE', 100, { pointType: option(kind) })
      expect(calculatePlanPrices(plan, product)).toMatchObject({ pointType: kind, pointVal: product[field] })
    }
  })

  test.each([
    ['there is no price plan', createPricePlanFromReply({})],
    ['the product doesn’t have this kind of price', by('LATEST_PRICE', 95)],
    ['only the surcharge is known', raised('LATEST_PRICE', 0.5, 'ADD')],
  ])('is missing if %s', (_, plan) => expect(calculatePlanPrices(plan, goods)).not.toHaveProperty('price'))
})

const header = { merchantId: '111', warehouseId: '1111', customerId: '5001', purchaseId: '3001' }
async function createFilledSale(lines: readonly GoodsLine[] = [], more: object = {}) {
  const page = await openEditor<WholesaleEdit>('wholeaseManagement/salesOrder')
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines })
  page.hasEntry = false
  return page
}

describe('what the user types in a line popup', () => {
  const four = { ...goods, count: 4, referPrice: 10, discount: 90, price: 9, amount: 36 }
  const none = { ...four, count: 0, amount: 0 }
  test.each<{ what: string; line?: GoodsLine; typed: object; expected: GoodsLine }>([
    {
      what: 'focusing fields without typing changes nothing',
      line: { ...four, price: 8.99995 },
      typed: { discount: [], amount: [] },
      expected: { price: 8.99995, amount: 36 },
    },
    {
      what: 'a cleared quantity gets its old value back',
      line: { ...four, amount: 35.99 },
      typed: { count: ['7', ''] },
      expected: { count: 4, amount: 35.99 },
    },
    {
      what: 'typing the same quantity in another format keeps the amount',
      line: { ...four, count: '4.00', amount: 35.99 },
      typed: { count: ['7', '4'] },
      expected: { count: '4', amount: 35.99 },
    },
    {
      what: 'typing the same quantity calculates a missing amount',
      line: { ...four, amount: undefined },
      typed: { count: '4' },
      expected: { count: '4', amount: 36 },
    },
    {
      what: 'a quantity changes the amount',
      typed: { count: ['1', '12'] },
      expected: { count: '12', price: 9, amount: 108 },
    },
    {
      what: 'a free quantity keeps the amount',
      line: { ...four, amount: 35.99 },
      typed: { giftCount: '2' },
      expected: { giftCount: '2', amount: 35.99 },
    },
    {
      what: 'a typed amount stays when a free quantity and then the quantity are typed',
      typed: { amount: '30', giftCount: '1', count: '6' },
      expected: { price: '5.0000', amount: 30 },
    },
    {
      what: 'a price replaces the discount that was typed before it',
      typed: { discount: '50', price: '8' },
      expected: { price: '8', discount: 80, amount: 32 },
    },
    {
      what: 'a discount changes price and amount',
      typed: { discount: ['3', '33.335'] },
      expected: { discount: '33.335', price: 3.3335, amount: 13.33 },
    },
    {
      what: 'a discount of 0 makes the product free',
      typed: { discount: '0' },
      expected: { discount: '0', price: 0, amount: 0 },
    },
    {
      what: 'a typed price isn’t recalculated from the rounded discount',
      line: { ...four, referPrice: 3 },
      typed: { price: '1' },
      expected: { price: '1', discount: 33.33, amount: 4 },
    },
    {
      what: 'an amount changes the price',
      typed: { amount: ['2', '25'] },
      expected: { count: 4, price: '6.2500', amount: 25, discount: 62.5 },
    },
    {
      what: 'an amount sets a missing quantity',
      line: none,
      typed: { amount: ['2', '2.', '2.2', '2.25'] },
      expected: { count: 0.25, price: 9, amount: 2.25 },
    },
    {
      what: 'another amount calculates the missing quantity again',
      line: none,
      typed: [{ amount: '2' }, { amount: ['2', '27'] }],
      expected: { count: 3, price: 9, amount: 27 },
    },
    {
      what: 'a price that is typed after the amount sets the quantity, too',
      line: { ...none, price: 0 },
      typed: { amount: '60', price: ['0', '5'] },
      expected: { count: 12, price: '5', amount: 60 },
    },
    {
      what: 'an amount also replaces a typed quantity of 0',
      typed: [{ count: '0' }, { amount: '18' }, { amount: '27' }],
      expected: { count: 3, price: 9, amount: 27 },
    },
    {
      what: 'another price calculates the missing quantity again',
      line: none,
      typed: { amount: '36', price: '5' },
      expected: { count: 7.2, price: '5', amount: 36 },
    },
    {
      what: 'an amount without quantity and price sets neither',
      line: { ...none, price: 0 },
      typed: { amount: '5' },
      expected: { count: 0, price: 0, amount: 5 },
    },
    { what: 'a deduction rate keeps the amount', typed: { pointVal: '5' }, expected: { amount: 36 } },
  ])('$what', async ({ line = four, typed, expected }) => {
    const page = await createFilledSale([line])
    await enterLine(page, line, ...[typed].flat())
    expect(page.tableData).toMatchObject([expected])
  })

  test('if wholesale prices are hidden, the discount is hidden, too, because it would reveal them', async () => {
    storage.setJson('info', { ...getUserInfo(), excludePrices: ['WHOLESALE_PRICE'] })
    const popup = openLinePopup(await createFilledSale([four]), four)
    const shown = [
      ...popup.getLineTexts(),
      ...popup.visibleFields.map(({ label, format }) => ({ label, text: format(9) })),
    ]
    expect(shown.filter(({ text }) => text === '--').map(({ label }) => label)).toEqual(['参考价', '折扣率(%)'])
  })
})

describe('a sale', () => {
  const opened = async () => ((await answerDialog(ControlGood)).popup as LinePopup).goodMsg
  const found = async (page: WholesaleEdit, code: string) => {
    const scanned = page.scanGoods(code)
    const goods = await opened()
    await scanned
    return goods
  }

  test('the price plan is loaded before a line opens, also in a saved sale', async () => {
    const { id } = await desk.sendCommand('document', {
      voucherType: 'SL_WHOLESALE_SALE',
      voucher: { ...header, customerId: '5004' },
      details: [{ goodsItemId: '1060', count: 2 }],
    })
    const page = await openEditor<WholesaleEdit>('wholeaseManagement/salesOrder', { id })
    await page.init()
    page.hasEntry = false
    // if a code is scanned while the price plan is loading, it waits until the popup of the tapped line has closed
    await desk.sendCommand('on', { path: 'fetchCustomerPlan', delay: 50 })
    void page.operateGoods({ item: page.tableData[0]!, type: 'edit', index: 0 })
    await vi.waitUntil(() => overlay.spinners.length > 0, { interval: 1 })
    void page.scanGoods('100003')
    await waitForDialog(ControlGood)
    // give the code the time to be looked up too early
    await new Promise(resolve => setTimeout(resolve, 20))
    expect(await desk.getRequests('selectGoods')).toHaveLength(0)
    expect((await opened()).goodsItemId).toBe('1060')
    // a new line gets the general price of the plan, and then the price of the tier for the typed quantity
    const goods = await opened()
    expect(goods).toMatchObject({ discount: 95, count: 0, referPrice: goods.wholesalePrice1, pointVal: 12 })
    expect(Number(goods.price)).toBeCloseTo(Number(goods.referPrice) * 0.95, 6)
    await enterLine(page, goods, { count: ['1', '12'] })
    expect(page.tableData.at(-1)).toMatchObject({ referPrice: goods.wholesalePrice4, count: '12' })
    // the tier's price doesn't replace typed values, whether they were typed before or after the quantity
    const many = toNumber(goods.wholesalePrice4)
    for (const [said, price] of [
      [{ price: '3' }, 3],
      [{ amount: '36' }, 3],
      [{ discount: '50' }, many / 2],
      [{ pointVal: '1' }, many * 0.95],
    ] as const) {
      for (const steps of [
        [said, { count: '12' }],
        [{ count: '12' }, said],
      ]) {
        const { line } = await enterLine(page, { ...goods, hasJoint: true }, ...steps)
        expect(line).toMatchObject({ referPrice: many, ...('pointVal' in said && said) })
        expect(Number(line.price)).toBeCloseTo(price, 1)
      }
    }
    // a free product stays free, also when its line is opened again
    await enterLine(page, goods, { amount: '0', count: '1' })
    await enterLine(page, page.tableData.at(-1)!, { count: '12' })
    expect(page.tableData.at(-1)).toMatchObject({ price: 0, amount: 0, count: '12' })
    // a typed price stays as long as the quantity stays in the same tier
    await enterLine(page, goods, { count: '12', price: '3' })
    await enterLine(page, page.tableData.at(-1)!, { count: ['1', '15'] })
    expect(page.tableData.at(-1)).toMatchObject({ price: '3', amount: 45, count: '15' })
    await enterLine(page, page.tableData.at(-1)!, { count: '1' })
    expect(page.tableData.at(-1)).toMatchObject({ referPrice: goods.wholesalePrice2 })
    // a product without a price for the tier keeps its price, and doesn't become free
    await enterLine(page, { ...goods, wholesalePrice4: null } as GoodsLine, { count: '12' })
    expect(page.tableData.at(-1)).toMatchObject({ price: goods.price, count: '12' })
    expect(await desk.getRequests('fetchCustomerPlan')).toHaveLength(1)
    expect((await desk.getRequests('selectGoods')).at(-1)?.query).toMatchObject({ customerId: '5004', orgId: '111' })

    // a price that was typed for one customer isn't used for another; it returns when the first customer is chosen again
    await enterLine(page, goods, { price: '3', amount: '36' })
    const choose = (id: string) => {
      const row = page.headerRows.find(({ label }) => label === '大客户')!
      return Promise.all([page.selectDkRow(row), answerDialog(SelectClientele, { id, no: 'K', name: '客户' })])
    }
    await choose('5005')
    await choose('5004')
    await enterLine(page, page.tableData.at(-1)!, { count: '14' })
    expect(page.tableData.at(-1)).toMatchObject({ price: '3', count: '14' })
    await choose('5005')
    // the price doesn't become the other customer's when the line is opened or the sale is saved, with or without a server task
    await enterLine(page, page.tableData.at(-1)!)
    await page.saveOrder(SAVE)
    expect(page.state).toBe(SAVED)
    await desk.sendCommand('task', { on: 'save', polls: 0 })
    await page.saveOrder(SAVE)
    expect(page.state).toBe(SAVED)
    await enterLine(page, page.tableData.at(-1)!, { count: '15' })
    expect(page.tableData.at(-1)).toMatchObject({ referPrice: many, price: many })
    // a price that is typed for the other customer is theirs, even if the quantity stays
    await choose('5004')
    await enterLine(page, page.tableData.at(-1)!, { price: '5' })
    await enterLine(page, page.tableData.at(-1)!, { count: '16' })
    expect(page.tableData.at(-1)).toMatchObject({ price: '5', count: '16' })
  })

  test.each([
    [0, 6],
    ['4', '4'],
  ])('if the catalogue has a deduction rate of %s, the new line gets %s', async (pointVal, earned) => {
    const page = await createFilledSale()
    void page.toControl({ item: { ...goods, pointVal }, type: 'add', index: NEW_LINE })
    expect(await opened()).toMatchObject({ pointVal: earned })
  })

  test('without the price plan, no product can be added', async () => {
    const page = await createFilledSale()
    await desk.sendCommand('on', { path: 'fetchCustomerPlan', reply: { status: 5000, message: '客户不存在' } })
    await page.scanGoods('100003')
    expect([overlay.toast, dialogs.length]).toEqual(['客户不存在', 0])
    expect(await found(page, '100003')).toMatchObject({ discount: 100 })
  })

  test('choosing another customer sets the price plan and the salesman, and keeps the lines', async () => {
    const page = await createFilledSale([goods])
    const choose = async (id: string | number) => {
      const picked = page.selectDkRow(page.headerRows.find(({ label }) => label === '大客户')!)
      const { searchForm } = await answerDialog(SelectClientele, { id, no: 'K', name: '客户' })
      await picked
      // the picker doesn't offer customers whose business is frozen
      expect(searchForm).toEqual({ state: 'NORMAL' })
    }
    await choose('5004')
    expect(page.form).toMatchObject({
      ...{ customerId: '5004', customerName: '客户', customerNo: 'K', planId: '702', planName: '按量阶梯' },
      ...{ salesmanId: '3304', salesmanName: '吴晓燕' },
    })
    await choose('5008')
    expect(page.form).toMatchObject({ customerId: '5008', planId: '', planName: '', salesmanId: '3301' })
    await choose('5010')
    expect(page.form).toMatchObject({ customerId: '5010', planName: '成本加一成', salesmanName: '周建国' })
    // choosing the same customer again changes nothing, even if the id is a number this time
    Object.assign(page.form, { salesmanName: '另一位', purchaseVoucherIds: ['7'] })
    await choose(5010)
    expect(page.form).toMatchObject({ customerId: '5010', salesmanName: '另一位', purchaseVoucherIds: ['7'] })
    expect(page.tableData).toEqual([{ ...goods, pricedFor: header.customerId }])
  })

  test('a line with only free products is saved, and a server task can approve the sale', async () => {
    const gift = { ...goods, count: 0, giftCount: '2', price: 3, amount: 0 }
    const page = await createFilledSale([{ ...goods, count: 0, giftCount: 0 }, gift])
    const saved = page.saveOrder(SAVE)
    expect((await answerDialog(GoodsNoCount, true)).title).toBe('批发')
    await saved
    const { body } = (await desk.getRequests('vouchers/create')).at(-1)!
    expect(body).toMatchObject({ voucher: { type: 'SALE', state: 'NORMAL' }, details: [{ giftCount: 2 }] })
    expect([page.state, page.totals[0]?.text]).toEqual([SAVED, '2.000'])
    const [total] = salesList.totals!
    expect(total!.getRowValue?.({ id: '1', no: '1', count: '5', giftCount: 1 })).toBe(6)
    await desk.sendCommand('task', { on: 'audit', polls: 0 })
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    await expect.poll(() => page.state).toBe(READ_ONLY)
    expect([page.stateLabel.text, page.form.state]).toEqual(['已审核', 'AUDIT'])
  })

  test('nothing is sent if a colleague has approved the sale, even if its state is "CHECKED" instead of "AUDIT"', async () => {
    const page = await createFilledSale([{ ...goods, count: 1, price: 3, amount: 3 }])
    await page.saveOrder(SAVE)
    page.editGood(0, { ...page.tableData[0], count: '2' })
    const reply = { content: { voucher: { state: { key: 'CHECKED', text: '' } } } }
    await desk.sendCommand('on', { path: '/update', reply, merge: true })
    const [told] = await Promise.all([answerQuestion(true), page.saveOrder(SAVE)])
    expect([told, page.tableData[0]?.count]).toEqual(['单据已审核，未保存的内容仅供查看', '2'])
  })

  test('in a warehouse with batches, each line needs a batch with enough stock', async () => {
    const cold = { warehouseId: '1113', hasBatch: true, warehouseBatchOutWay: 'BO' }
    const line = { ...goods, count: 5, price: 2, amount: 10 }
    const page = await createFilledSale([line], cold)
    const tried = async (batch: object) => {
      const { stored } = await enterLine(page, { ...line, ...batch }, { count: '6' })
      return stored ? '' : overlay.toast
    }
    expect(await tried({})).toBe('请选择批次号')
    expect(await tried({ batchNo: 'P1', batchStockCount: 5 })).toBe('批发数量不能大于批次库存数量')
    expect(await tried({ batchNo: 'P1', batchStockCount: 6 })).toBe('')
    await page.saveOrder(SAVE)
    expect(overlay.toast).toBe('商品[饼干],未选择批次号')

    // the stand-in server doesn't send the warehouse's batch method, but it was saved with the sale
    page.editGood(0, { ...line, batchNo: 'P1' })
    await page.saveOrder(SAVE)
    await desk.sendCommand('task', { on: 'audit', polls: 0 })
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    await expect.poll(() => page.state).toBe(READ_ONLY)
    expect(page.getLineNotes(page.tableData[0]!)).toMatchObject([[{ label: '批次', text: 'P1' }, {}]])
  })
})
