import { $calculate, fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { levelsOf, type PriceField, type Prices, unset } from '@/rules/goods-prices'

const delivery = levelsOf('deliveryPrice1')
const members = levelsOf('vipPrice')
const wholesale = levelsOf('wholesalePrice1')

/** Those that a new price level begins with, and a package takes over when it is asked to. */
export const levelPrices: readonly PriceField[] = ['lowestPrice', 'price', ...members, ...wholesale, ...delivery]
export const packagePrices: readonly PriceField[] = [...levelPrices, 'purchasePrice', 'wxPrice']

/** What so many units cost by the prices of one; a price that the small goods hasn't got is left alone. */
export const pricesOf = (small: Prices, ratio: Numeric, fields: readonly PriceField[]): Prices =>
  Object.fromEntries(
    fields
      .filter(field => toNumber(small[field]) !== 0)
      .map(field => [field, fixed($calculate.cheng(small[field], ratio), 4)]),
  )

const filled = (prices: Prices, from: PriceField, fields: readonly PriceField[]): Prices =>
  Object.fromEntries(fields.filter(field => unset(prices[field])).map(field => [field, prices[from]]))

/** Missing delivery prices are as the purchase price, and missing sale prices as the retail price. */
export const fromPurchase = (prices: Prices): Prices => filled(prices, 'purchasePrice', delivery)
export const fromRetail = (prices: Prices): Prices => filled(prices, 'price', [...members, ...wholesale, 'wxPrice'])
