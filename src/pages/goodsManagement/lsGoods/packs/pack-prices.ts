import { $calculate, fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { type Follows, levelsOf, type PriceField, type Prices } from '@/rules/goods-prices'

const delivery = levelsOf('deliveryPrice1')
const members = levelsOf('vipPrice')
const wholesale = levelsOf('wholesalePrice1')

/** The prices that a new price level copies from its base product. */
export const levelPrices: readonly PriceField[] = ['lowestPrice', 'price', ...members, ...wholesale, ...delivery]
/** The prices of a package that can be calculated from those of its base product. */
export const packagePrices: readonly PriceField[] = [...levelPrices, 'purchasePrice', 'wxPrice']

/** Multiplies the base product's prices by the number of units (`ratio`). Leaves out prices that the base product doesn't have. */
export const pricesOf = (small: Prices, ratio: Numeric, fields: readonly PriceField[]): Prices =>
  Object.fromEntries(
    fields
      .filter(field => toNumber(small[field]) !== 0)
      .map(field => [field, fixed($calculate.cheng(small[field], ratio), 4)]),
  )

/** Missing sale prices equal the retail price. */
export const levelFollows: Follows = [...members, ...wholesale, 'wxPrice' as const].map(field => [field, 'price'])
/** For packages, missing delivery prices also equal the purchase price. */
export const packageFollows: Follows = [...levelFollows, ...delivery.map(field => [field, 'purchasePrice'] as const)]
/** If the base product is delivered to stores and the package has no purchase price, the delivery prices equal the retail price. */
export const deliveredFollows: Follows = [...packageFollows, ...delivery.map(field => [field, 'price'] as const)]
