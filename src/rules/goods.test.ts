import { expect, test } from 'vitest'
import { checkValiData } from './barcodes'
import {
  calculateProfitRate,
  createPriceRules,
  fillInPrices,
  type MarkupSettings,
  type ProductPrices,
} from './goods-prices'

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
])('barcode %s is valid with the rule "%s": %s', (code, rule, passes) => expect(checkValiData(code, rule)).toBe(passes))

const rates: MarkupSettings = { goodsPriceAddRate: 25, vipPriceAddRate: '10', wholesalePriceAddRate: 0 }
test.each<[string, ProductPrices, ProductPrices]>([
  ['from the purchase price', { purchasePrice: '10' }, { price: 12.5, wxPrice: 12.5, vipPrice: 11, vipPrice3: 11 }],
  ['from a purchase price of less than a cent', { purchasePrice: 0.0023 }, { price: 0.0029, vipPrice: 0.0025 }],
  ['rounded to cents', { purchasePrice: '0.99' }, { price: 1.24, vipPrice: 1.09 }],
  [
    'from the retail price if there is no purchase price',
    { price: '0.385', vipPrice: 0, vipPrice3: '' },
    { vipPrice3: '0.385', wxPrice: '0.385' },
  ],
  ['but keeps entered ones', { purchasePrice: '10', price: '11', vipPrice2: '0' }, { price: '11', vipPrice2: '0' }],
  [
    'from the first level',
    { purchasePrice: '10', vipPrice: '9', wholesalePrice1: '8' },
    { vipPrice3: '9', wholesalePrice3: '8' },
  ],
  ['but not without a markup', { price: '10', wholesalePrice1: 0 }, { wholesalePrice1: 0, wholesalePrice3: 0 }],
])('fills in missing prices %s', (_, prices, all) =>
  expect(fillInPrices(prices, createPriceRules(rates, false))).toMatchObject(all),
)

test.each([
  [10, 8, true, 20],
  [10, 8, false, 25],
  [10, 0, false, 0],
  ['', 8, true, 0],
])(
  'price %s, purchase price %s: the profit in percent, relative to the price (%s), is %s',
  (price, purchase, ofPrice, rate) => expect(calculateProfitRate(price, purchase, ofPrice)).toBe(rate),
)
