import { $calculate, roundToFixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { getPriceLevels, type PriceField, type PriceRules, type Prices } from '@/rules/goods-prices'

const delivery = getPriceLevels('deliveryPrice1')
const members = getPriceLevels('vipPrice')
const wholesale = getPriceLevels('wholesalePrice1')

/** The prices that a new price level copies from its base product. */
export const levelPrices: readonly PriceField[] = ['lowestPrice', 'price', ...members, ...wholesale, ...delivery]
/** The prices of a package that can be calculated from those of its base product. */
export const packagePrices: readonly PriceField[] = [...levelPrices, 'purchasePrice', 'wxPrice']

/** Multiplies the base product's prices by the number of units (`ratio`). Leaves out prices that the base product doesn't have. */
export const multiplyPrices = (baseProduct: Prices, ratio: Numeric, fields: readonly PriceField[]): Prices =>
  Object.fromEntries(
    fields
      .filter(field => toNumber(baseProduct[field]) !== 0)
      .map(field => [field, roundToFixed($calculate.cheng(baseProduct[field], ratio), 4)]),
  )

/** Missing member, wholesale and online mall prices equal the retail price. */
export const levelPriceRules: PriceRules = [...members, ...wholesale, 'wxPrice' as const].map(field => [field, 'price'])
/** For packages, missing delivery prices also equal the purchase price. */
export const packagePriceRules: PriceRules = [
  ...levelPriceRules,
  ...delivery.map(field => [field, 'purchasePrice'] as const),
]
/** In packages that can be delivered to stores, missing delivery prices equal the retail price if there is no purchase price. */
export const deliveredPackageRules: PriceRules = [
  ...packagePriceRules,
  ...delivery.map(field => [field, 'price'] as const),
]
