import { $calculate, fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { type Follows, levelsOf, type PriceField, type Prices } from '@/rules/goods-prices'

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

/** Sale prices are as the retail price until they are entered, and a package's delivery prices as its purchase price. */
export const levelFollows: Follows = [...members, ...wholesale, 'wxPrice' as const].map(field => [field, 'price'])
export const packageFollows: Follows = [...levelFollows, ...delivery.map(field => [field, 'purchasePrice'] as const)]
/** What stores are sent costs them the retail price where the package has no purchase price. */
export const deliveredFollows: Follows = [...packageFollows, ...delivery.map(field => [field, 'price'] as const)]
