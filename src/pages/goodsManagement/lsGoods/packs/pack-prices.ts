import { multiply, roundLikeToFixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { getPriceLevelFields, type PriceField, type PriceRules, type ProductPrices } from '@/rules/goods-prices'

const deliveryPrices = getPriceLevelFields('deliveryPrice1')
const memberPrices = getPriceLevelFields('vipPrice')
const wholesalePrices = getPriceLevelFields('wholesalePrice1')

/** The prices that a new grade copies from its base product. */
export const copiedPriceFields: readonly PriceField[] = [
  'lowestPrice',
  'price',
  ...memberPrices,
  ...wholesalePrices,
  ...deliveryPrices,
]
/** The prices of a package that can be calculated from the prices of its base product. */
export const calculatedPriceFields: readonly PriceField[] = [...copiedPriceFields, 'purchasePrice', 'wxPrice']

/** Multiplies the base product's prices by the number of units (`ratio`). Leaves out prices that the base product doesn't have. */
export function multiplyPrices(
  baseProduct: ProductPrices,
  ratio: Numeric,
  fields: readonly PriceField[],
): ProductPrices {
  const prices: ProductPrices = {}
  for (const field of fields) {
    const basePrice = baseProduct[field]
    if (toNumber(basePrice) !== 0) prices[field] = roundLikeToFixed(multiply(basePrice, ratio), 4)
  }
  return prices
}

/** Returns the rules that replace each missing price in `fields` with the one in `sourceField`. */
const createCopyRules = (fields: readonly PriceField[], sourceField: PriceField): PriceRules =>
  fields.map(field => ({ field, sourceField }))

/** The rules for grades: a missing member price, wholesale price or online mall price becomes the retail price. */
export const gradePriceRules = createCopyRules([...memberPrices, ...wholesalePrices, 'wxPrice'], 'price')
/** The rules for packages: as for grades, and a missing delivery price becomes the purchase price. */
export const packagePriceRules = [...gradePriceRules, ...createCopyRules(deliveryPrices, 'purchasePrice')]
/** The rules for packages that are delivered to stores: a missing delivery price becomes the purchase price, or else the retail price. */
export const deliveredPackagePriceRules = [...packagePriceRules, ...createCopyRules(deliveryPrices, 'price')]
