import { $calculate, roundToFixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { PriceKind } from '@/common/session'

/** The price fields of a product by kind, each with the setting for its markup on the purchase price, in percent. */
const priceKinds = [
  { fields: ['price'], rate: 'goodsPriceAddRate' },
  { fields: ['deliveryPrice1', 'deliveryPrice2', 'deliveryPrice3'], rate: 'deliveryPriceAddRate' },
  { fields: ['wholesalePrice1', 'wholesalePrice2', 'wholesalePrice3'], rate: 'wholesalePriceAddRate' },
  { fields: ['vipPrice', 'vipPrice2', 'vipPrice3'], rate: 'vipPriceAddRate' },
] as const

export const priceFields = [
  ...(['purchasePrice', 'wxPrice', 'lowestPrice'] as const),
  ...priceKinds.flatMap(({ fields }) => fields),
]
export type PriceField = (typeof priceFields)[number]
export type Prices = Partial<Record<PriceField, Numeric>>
export type Rates = Partial<Record<(typeof priceKinds)[number]['rate'], unknown>>

/** Returns the fields for all levels of a price, given the field for the first level. */
export const getPriceLevels = (first: PriceField): readonly PriceField[] =>
  priceKinds.find(({ fields }) => fields[0] === first)?.fields ?? [first]

/** The prices that can be hidden from users. The names have no level number, because all levels are hidden together. */
const hideablePrices: Partial<Record<string, PriceKind>> = {
  purchasePrice: 'PURCHASE_PRICE',
  deliveryPrice: 'DELIVERY_PRICE',
  wholesalePrice: 'WHOLESALE_PRICE',
}
export const getPriceKind = (price: PriceField): PriceKind | null => hideablePrices[price.replace(/\d$/, '')] ?? null

/** Replaces missing prices such as "0.00" in a loaded record with the number 0. A string would count as a price that the user typed. */
export const normaliseMissingPrices = <Loaded extends object>(
  record: Loaded,
  fields: readonly (keyof Loaded)[],
): Loaded => ({
  ...record,
  ...Object.fromEntries(fields.filter(field => record[field] && !toNumber(record[field])).map(field => [field, 0])),
})

/** Whether there is no price. The number 0 means that there is none, but a "0" that the user typed is a price. */
const isPriceMissing = (price: Numeric) => price === undefined || price === null || price === '' || price === 0

/** Adds a percentage to a price and rounds it to cents. If the result would be 0, it keeps four decimals. */
function addPercent(price: Numeric, percent: number): number {
  const more = $calculate.cheng(price, 100 + percent) / 100
  return roundToFixed(more, 2) || roundToFixed(more, 4)
}

/**
 * Rules for filling in missing prices: `field` gets the price of the field `as`, plus `added` percent. The rules are applied in order, and
 * the first one that yields a price counts. The rules for a price must come before the rules that use it.
 */
export type PriceRules = readonly (readonly [field: PriceField, as: PriceField, added?: number])[]

/** Returns the product with its missing prices filled in by the rules. */
export function fillInPrices<Goods extends Prices>(goods: Goods, rules: PriceRules): Goods {
  const all = { ...goods }
  for (const [field, as, added] of rules) {
    if (isPriceMissing(all[field])) all[field] = added === undefined ? all[as] : addPercent(all[as], added)
  }
  return all
}

/**
 * Creates the rules for the prices of a new product. Each kind of price is the purchase price plus its markup, or the retail price if there
 * is no purchase price. Further levels equal the first one, and the mall price equals the retail price. The first level of a kind without
 * a markup isn't filled in, unless `always` is true.
 */
export const createPriceRules = (rates: Rates, always: boolean): PriceRules => [
  ...priceKinds.flatMap(({ fields: [first, ...further], rate }): PriceRules => {
    const added = toNumber(rates[rate])
    const levels = further.map(field => [field, first] as const)
    return added !== 0 || always ? [[first, 'purchasePrice', added], [first, 'price'], ...levels] : levels
  }),
  ['wxPrice', 'price'],
]

/** Returns the profit in percent: of the price itself if `ofPrice` is true, otherwise of the purchase price. */
export const calculateProfit = (price: Numeric, purchasePrice: Numeric, ofPrice: boolean): number =>
  toNumber(
    $calculate.chu($calculate.cheng($calculate.jian(price, purchasePrice), 100), ofPrice ? price : purchasePrice),
  )
