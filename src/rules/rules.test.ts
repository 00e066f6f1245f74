import { describe, expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import {
  calculateEditedAmount,
  exceedsStock,
  formatStock,
  getLineAmount,
  reconcilePriceWithAmount,
  sum,
} from './amounts'
import { getPriceSource } from './batches'
import { findBestMatchIndex } from './best-match'
import { findOtherProductAtLocation, getLocationKindSuffix, removeLocationAndBatch } from './locations'
import { getMergeKey, mergeLines } from './merging'
import { getPaymentDate } from './pay-date'
import { isMobileNumber } from './phone-numbers'
import { getInitialPrice } from './price-basis'
import { getQuantityLabel } from './weights'

describe('price and amount are made consistent when a line is confirmed', () => {
  test.each<[string, GoodsLine, boolean, Partial<GoodsLine>]>([
    [
      'the price follows the rounded amount',
      { count: '3', price: '1.2346', amount: '3.70' },
      false,
      { price: '1.2333' },
    ],
    ['a line without a quantity keeps its price', { count: 0, price: '5', amount: 0 }, true, {}],
    ['amount and price give the quantity', { count: 0, price: '2.5', amount: '7.50' }, true, { count: '3.0000' }],
    ['the quantity stays 0 without countFromAmount', { count: 0, price: '2.5', amount: '7.50' }, false, {}],
    ['an amount without a price stays', { count: 0, price: 0, amount: '7.50' }, true, {}],
    ['an amount that was rounded to 0 keeps the price', { count: '1', price: '0.004', amount: '0.00' }, true, {}],
    ['a missing amount is calculated', { count: '2', price: '4' }, true, { amount: '8.00' }],
    ['a typed amount of 0 makes the price 0', { count: '2', price: '4', amount: '0' }, true, { price: 0 }],
  ])('%s', (_, line, countFromAmount, change) =>
    expect(reconcilePriceWithAmount(line, countFromAmount)).toEqual(change),
  )
})

test('a row with exactly the scanned code comes before a row that only contains it', () => {
  const rows: GoodsLine[] = [{ no: '1', code: '69012345' }, { no: '2', code: '111,6901' }, { no: '6901234' }]
  expect(['6901', '6901234', '0123', '7'].map(code => findBestMatchIndex(rows, code))).toEqual([1, 2, 0, -1])
  // phone keyboards start with lower-case letters
  const shelved: GoodsLine[] = [{}, { no: 'A10' }, { code: '7,A1' }]
  expect(['a1', 'a', 'b'].map(code => findBestMatchIndex(shelved, code))).toEqual([2, 1, -1])
})

test('sums have no rounding errors, even for 10,000 lines of 3 × 0.1', () => {
  const lines = Array.from({ length: 10_000 }, () => ({ count: '3', price: '0.1' }))
  expect(sum(lines, getLineAmount)).toBe(3000)
  expect(sum([0.1, 0.2, -0.3], value => value)).toBe(0)
})

describe('payment dates', () => {
  test.each([
    ['CASH', 0, '2027-01-30', false, '2027-01-30'],
    ['WEEK', 0, '2027-01-30', false, '2027-02-06'],
    ['MONTH', 0, '2027-01-30', false, '2027-03-01'],
    ['OTHER', '45', '2027-01-30', false, '2027-03-16'],
    ['DATE', 30, '2027-01-31', false, '2027-02-28'],
    ['DATE', 5, '2027-12-31', false, '2028-01-05'],
    ['DATE', 25, '2027-01-10', true, '2027-01-25'],
    ['DATE', 10, '2027-01-10', true, '2027-02-10'],
    ['DATE', 31, '2027-04-30', true, '2027-05-31'],
    ['', undefined, '2027-01-30', false, '2027-01-30'],
  ])('settlement mode "%s", period %s, from %s', (mode, period, now, canBeThisMonth, date) =>
    expect(getPaymentDate(mode, period, { now, canBeThisMonth })).toBe(date),
  )
})

test.each<[GoodsLine, string, unknown]>([
  [{ activityPrice: -1, newPurchasePrice: 4.2, purchasePrice: 5 }, 'NEW_PURCHASE_PRICE', 4.2],
  [{ activityPrice: -1, cost: 0, purchasePrice: 5 }, 'STOCK_COST', 5],
  [{ activityPrice: 3.5, purchasePrice: 5 }, 'STOCK_COST', 3.5],
  [{ activityPrice: '0.00', newPurchasePrice: 4.2, purchasePrice: '7.98' }, 'NEW_PURCHASE_PRICE', '7.98'],
  [{ activityPrice: '-1.00', newPurchasePrice: '0.00', purchasePrice: '7.98' }, 'NEW_PURCHASE_PRICE', '7.98'],
  [{ activityPrice: -1, stockCost: '0.0000', cost: '0', purchasePrice: 5 }, 'STOCK_COST', 5],
  [{ activityPrice: -1, price: 7 }, '', 7],
  // without an agreed price, the last purchase price comes before the catalogue price
  [{ activityPrice: -1, purchasePrice: '0.00', newPurchasePrice: 4.2, price: 7 }, 'GOODS_FUTURE_PRICE', 4.2],
  [{}, 'GOODS_FUTURE_PRICE', 0],
])('initial price of %o with the basis "%s": %s', (goods, basis, price) =>
  expect(getInitialPrice(goods, basis)).toBe(price),
)

test.each([
  [{ count: 240, price: 7.7083 }, 1850],
  [{ count: '480', price: '7.7083' }, 3700],
  [{ count: 240, price: 7.71 }, 1850.4],
])('if 480 pieces were loaded for 3700.00, %o costs %s', (line, amount) => {
  expect(calculateEditedAmount(line, { count: 480, price: 7.7083, amount: 3700 })).toBeCloseTo(amount, 3)
})

test.each([
  [12.345, undefined, '12.345'],
  // 0.8227 boxes of 15 kg are 12.3405 kg
  [12.34, 15, '0.8227'],
  [24, 12, '2.00'],
])('the whole stock of %s can be taken by typing the displayed quantity', (stock, ratio, count) => {
  expect(formatStock(stock, ratio)).toBe(count)
  expect([count, Number(count) + 0.0001].map(taken => exceedsStock(taken, ratio, stock))).toEqual([false, true])
  // a line without a quantity takes nothing, even if the recorded stock is negative
  expect(exceedsStock(0, ratio, -stock)).toBe(false)
})

test('the first of the merged lines gets the totals and keeps its position, and the original lines stay unchanged', () => {
  const lines: GoodsLine[] = [
    { goodsItemId: 'a', price: 5, count: '1', amount: '5.00', name: 'first', salePrice2: 9, purchaseCount: 3 },
    { goodsItemId: 'b', price: 5, count: '1', amount: '5.00' },
    // the same price in the formats of the popup and the server
    { goodsItemId: 'a', price: '5.0000', count: '0.2', name: 'second', salePrice: 8, salePrice2: 0, purchaseCount: 2 },
    { goodsItemId: 'a', price: 5, count: '1', amount: '5.00', productTime: '2026-01-01' },
    { goodsItemId: 'a', price: 5, count: '1', amount: '5.00', batchNo: 'B' },
  ]
  expect(mergeLines(lines, getMergeKey)).toEqual([
    { goodsItemId: 'a', price: 5, count: 1.2, amount: 6, name: 'first', salePrice2: 9, purchaseCount: 5 },
    lines[1],
    lines[3],
    lines[4],
  ])
  expect(lines[0]?.count).toBe('1')
})

test('merged lines keep a new retail price, whichever of them has it', () => {
  const lines: GoodsLine[] = [8, '9'].map(salePrice2 => ({ goodsItemId: 'a', salePrice: 8, salePrice2 }))
  for (const order of [lines, [...lines].reverse()])
    expect(mergeLines(order, getMergeKey)).toMatchObject([{ salePrice2: '9' }])
})

test('the quantity of merged lines in base units is known only if it was known for each line', () => {
  const merged = (...lines: GoodsLine[]) => mergeLines(lines, () => '').map(({ totalCount }) => totalCount)
  const told = { count: 3, totalCount: 36 }
  expect(merged(told, { count: 0 }, told)).toEqual([72])
  for (const totalCount of [undefined, 0]) expect(merged(told, { count: 2, totalCount }, told)).toEqual([undefined])
})

test('a location can hold only one product, and a missing location is no conflict', () => {
  const lines: GoodsLine[] = [
    { goodsId: '1', locationId: 'A', inLocationId: 'X' },
    { goodsId: '2', locationId: '' },
  ]
  expect(findOtherProductAtLocation(lines, { goodsId: '2', locationId: 'A' })).toBe(lines[0])
  // the server may send ids as numbers
  expect(findOtherProductAtLocation(lines, { goodsId: 1 as never, locationId: 'A' })).toBeUndefined()
  expect(findOtherProductAtLocation(lines, { goodsId: '3', locationId: '' })).toBeUndefined()
  expect(findOtherProductAtLocation(lines, { goodsId: '3', inLocationId: 'X' }, 'in')).toBe(lines[0])
  expect(removeLocationAndBatch({ goodsId: '1', locationId: 'A', batchNo: 'B', count: 2 })).toMatchObject({
    goodsId: '1',
    count: 2,
    locationId: '',
    batchNo: '',
  })
})

test('quantities are called a weight if their unit is one, however it is written', () => {
  const labels = ['kg', ' Kg ', '500g', '斤', '筐', undefined].map(getQuantityLabel)
  expect(labels).toEqual(['重量', '重量', '重量', '重量', '数量', '数量'])
})

test('mobile numbers are recognized with or without country code, spaces and dashes', () => {
  const numbers = ['19800138000', '+86 138-0013 8000', '13000138000', '12800138000', '1380013800', '021-5555 6666']
  expect(numbers.map(isMobileNumber)).toEqual([true, true, true, false, false, false])
})

test.each<[GoodsLine, string]>([
  [{ price: 3 }, 'unknown'],
  [{ price: 3, ownPrice: null }, 'other'],
  [{ price: '3', ownPrice: 5 }, 'batch'],
  // the user may give the product away
  [{ price: 0, ownPrice: 5 }, 'unknown'],
])('the price of the line %o comes from: %s', (line, source) => expect(getPriceSource(line)).toBe(source))

test('the name of a warehouse tells whether its locations are fixed or change', () => {
  expect([undefined, 0, '0', 1, '2'].map(getLocationKindSuffix)).toEqual(['', '', '', '（固）', '（动）'])
})
