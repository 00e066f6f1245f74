import { divide, multiply, roundLikeToFixed, subtract } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { isEntered } from './amounts'

/**
 * The kinds of prices that a product has: retail, delivery, wholesale and member prices. Most have three levels, such as `vipPrice` to
 * `vipPrice3`. `markupSetting` is the name of the setting for the markup on the purchase price, in percent.
 */
const priceKinds = [
  { fields: ['price'], markupSetting: 'goodsPriceAddRate' },
  { fields: ['deliveryPrice1', 'deliveryPrice2', 'deliveryPrice3'], markupSetting: 'deliveryPriceAddRate' },
  { fields: ['wholesalePrice1', 'wholesalePrice2', 'wholesalePrice3'], markupSetting: 'wholesalePriceAddRate' },
  { fields: ['vipPrice', 'vipPrice2', 'vipPrice3'], markupSetting: 'vipPriceAddRate' },
] as const

export const priceFields = [
  ...(['purchasePrice', 'wxPrice', 'lowestPrice'] as const),
  ...priceKinds.flatMap(({ fields }) => fields),
]
export type PriceField = (typeof priceFields)[number]
export type ProductPrices = Partial<Record<PriceField, Numeric>>
export type MarkupSettings = Partial<Record<(typeof priceKinds)[number]['markupSetting'], unknown>>

/** Returns the fields for all levels of a kind of price. `first` is the field for the first level. */
export const getPriceLevelFields = (first: PriceField): readonly PriceField[] =>
  priceKinds.find(({ fields }) => fields[0] === first)?.fields ?? [first]

/**
 * The prices that can be hidden from users. The keys are field names without the number of the price level, because all levels are hidden
 * together.
 */
const hideablePrices: Partial<Record<string, PriceKind>> = {
  purchasePrice: 'PURCHASE_PRICE',
  deliveryPrice: 'DELIVERY_PRICE',
  wholesalePrice: 'WHOLESALE_PRICE',
}
export const getPriceKind = (price: PriceField): PriceKind | null => hideablePrices[price.replace(/\d$/, '')] ?? null

/** Replaces missing prices, which the server sends as "0.00", with the number 0. In forms, a text would count as typed by the user. */
export function normaliseMissingPrices<Loaded extends object>(
  record: Loaded,
  fields: readonly (keyof Loaded)[],
): Loaded {
  const isTextWithZero = (value: unknown) => typeof value === 'string' && value !== '' && toNumber(value) === 0
  const missingPrices = fields.filter(field => isTextWithZero(record[field]))
  return { ...record, ...Object.fromEntries(missingPrices.map(field => [field, 0])) }
}

/** Adds a percentage to a price and rounds it to cents. If the result would be 0, it keeps four decimals. */
function addPercent(price: Numeric, percent: number): number {
  const sum = multiply(price, 100 + percent) / 100
  return roundLikeToFixed(sum, 2) || roundLikeToFixed(sum, 4)
}

/** A rule for filling in a missing price: the price in `field` is the one in `sourceField` plus a markup. */
interface PriceRule {
  field: PriceField
  sourceField: PriceField
  markupPercent?: number
}
/**
 * The rules for filling in the missing prices of a product. If there are several rules for a price, the first one that yields a price
 * counts. The rules for a price must come before the rules that use it as `sourceField`.
 */
export type PriceRules = readonly PriceRule[]

/** Returns the product with its missing prices filled in by the rules. */
export function fillInPrices<Goods extends ProductPrices>(goods: Goods, rules: PriceRules): Goods {
  const filled = { ...goods }
  for (const { field, sourceField, markupPercent } of rules) {
    if (isEntered(filled[field])) continue
    const sourcePrice = filled[sourceField]
    filled[field] = markupPercent === undefined ? sourcePrice : addPercent(sourcePrice, markupPercent)
  }
  return filled
}

/**
 * Creates the rules that fill in the prices of a new product. They apply in this order, and only to prices that are still missing.
 * `fillWithoutMarkup` also fills in kinds of prices that have no markup.
 */
export function createPriceRules(settings: MarkupSettings, fillWithoutMarkup: boolean): PriceRules {
  const rules: PriceRule[] = []
  for (const { fields, markupSetting } of priceKinds) {
    const [firstLevel, ...furtherLevels] = fields
    const markupPercent = toNumber(settings[markupSetting])
    const shouldFillFirstLevel = markupPercent !== 0 || fillWithoutMarkup
    if (shouldFillFirstLevel) {
      rules.push({ field: firstLevel, sourceField: 'purchasePrice', markupPercent })
      // without a purchase price, the first rule yields no price, so the retail price counts
      rules.push({ field: firstLevel, sourceField: 'price' })
    }

    // for example, `vipPrice2` equals `vipPrice`
    for (const level of furtherLevels) rules.push({ field: level, sourceField: firstLevel })
  }
  // the price in the online mall
  rules.push({ field: 'wxPrice', sourceField: 'price' })
  return rules
}

/** Returns the profit as a percentage of the price if `isPercentOfPrice` is true, otherwise as a percentage of the purchase price. */
export function calculateProfitRate(price: Numeric, purchasePrice: Numeric, isPercentOfPrice: boolean): number {
  const profit = subtract(price, purchasePrice)
  const percentOf = isPercentOfPrice ? price : purchasePrice
  return toNumber(divide(multiply(profit, 100), percentOf))
}
