import { expect, test } from 'vitest'
import { checkValiData } from './barcodes'
import { earned, type Prices, pricesFromPurchase, pricesFromRetail, type Rates } from './goods-prices'

test.each([
  ['6901234567892', 'ean13', true],
  ['6901234567891', 'ean13', false],
  ['12345678', 'ean13', false],
  ['12345672', 'ean8', true],
  ['12345677', 'ean8', true],
  ['12345670', 'ean8', false],
  ['6901234567892', 'ean8', false],
  ['6901234567892', 'ean13,ean8', true],
  ['6901234567891', 'ean13,ean8', false],
  ['12345677', 'ean13,ean8', true],
  ['12345670', '', true],
  ['ABCDEFGHIJKLM', '', true],
  ['ABCDEFGHIJKLM', 'ean13', false],
  ['690123456789', '', false],
  ['12345670', 0, true],
  ['12345670', false, true],
])('barcode %s under the rule "%s": %s', (code, rule, passes) => expect(checkValiData(code, rule)).toBe(passes))

const rates: Rates = { goodsPriceAddRate: 25, vipPriceAddRate: '10', wholesalePriceAddRate: 0 }
test.each<[string, Prices, Prices]>([
  ['missing ones', { purchasePrice: '10' }, { price: 12.5, vipPrice: 11, vipPrice2: 11, vipPrice3: 11 }],
  [
    'of what costs less than a cent',
    { purchasePrice: 0.0023, vipPrice: 1, vipPrice2: 1, vipPrice3: 1 },
    { price: 0.0029 },
  ],
  ['to the cent', { purchasePrice: '0.99', vipPrice: 1, vipPrice2: 1, vipPrice3: 1 }, { price: 1.24 }],
  [
    'typed ones stay',
    { purchasePrice: '10', price: '11', vipPrice: '9', vipPrice2: '0' },
    { vipPrice2: 11, vipPrice3: 11 },
  ],
])('prices from the purchase price: %s', (_, prices, filled) =>
  expect(pricesFromPurchase(prices, rates)).toEqual(filled),
)

test('prices from the retail price: missing ones of the kinds with a rate, and the mall price', () => {
  const prices = { price: '9.9', vipPrice: 0, vipPrice2: '0', vipPrice3: '', deliveryPrice1: 0 }
  expect(pricesFromRetail(prices, rates)).toEqual({ vipPrice: '9.9', vipPrice3: '9.9', wxPrice: 9.9 })
})

test.each([
  [10, 8, true, 20],
  [10, 8, false, 25],
  [10, 0, false, 0],
  ['', 8, true, 0],
])('a price of %s over %s earns', (price, purchase, ofPrice, rate) =>
  expect(earned(price, purchase, ofPrice)).toBe(rate),
)
