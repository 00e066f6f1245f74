import { $calculate, fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'

/** The prices of a goods, kind by kind, each with the setting that says how much is added to the purchase price. */
const kinds = [
  { fields: ['price'], rate: 'goodsPriceAddRate' },
  { fields: ['deliveryPrice1', 'deliveryPrice2', 'deliveryPrice3'], rate: 'deliveryPriceAddRate' },
  { fields: ['wholesalePrice1', 'wholesalePrice2', 'wholesalePrice3'], rate: 'wholesalePriceAddRate' },
  { fields: ['vipPrice', 'vipPrice2', 'vipPrice3'], rate: 'vipPriceAddRate' },
] as const

export const priceFields = [
  ...(['purchasePrice', 'wxPrice', 'lowestPrice'] as const),
  ...kinds.flatMap(({ fields }) => fields),
]
export type PriceField = (typeof priceFields)[number]
export type Prices = Partial<Record<PriceField, Numeric>>
export type Rates = Partial<Record<(typeof kinds)[number]['rate'], unknown>>

/** The levels of the kind of price that a field is the first level of. */
export const levelsOf = (first: PriceField): readonly PriceField[] =>
  kinds.find(({ fields }) => fields[0] === first)?.fields ?? [first]

/** A loaded record with the number 0 wherever a price is none: "0.00" would be taken for one that the user has typed. */
export const plainZeros = <Loaded extends object>(record: Loaded, fields: readonly (keyof Loaded)[]): Loaded => ({
  ...record,
  ...Object.fromEntries(fields.filter(field => record[field] && !toNumber(record[field])).map(field => [field, 0])),
})

/** Nothing, or the number 0 that stands for it; a typed "0" is a price. */
export const unset = (price: Numeric) => price === undefined || price === null || price === '' || price === 0

/** A price in whole cents; what costs less than one is not for nothing. */
const inCents = (price: number): number => fixed(price, 2) || fixed(price, 4)

/** Missing prices, worked out from the purchase price. A kind without a rate stays as it is, unless `always`. */
export function pricesFromPurchase(prices: Prices, rates: Rates, always = false): Prices {
  const filled: Prices = {}
  for (const { fields, rate } of kinds) {
    const added = toNumber(rates[rate])
    if (added === 0 && !always) continue
    for (const field of fields) {
      if (toNumber(prices[field]) !== 0) continue
      filled[field] = inCents($calculate.cheng(prices.purchasePrice, $calculate.jia(1, $calculate.chu(added, 100))))
    }
  }
  return filled
}

/** Missing prices of the kinds that have a rate, or of all, are as the retail price, and so is that of the mall. */
export function pricesFromRetail(prices: Prices, rates: Rates, always = false): Prices {
  const filled: Prices = {}
  for (const { fields, rate } of kinds) {
    if (fields[0] === 'price' || (toNumber(rates[rate]) === 0 && !always)) continue
    for (const field of fields) if (unset(prices[field])) filled[field] = prices.price
  }
  if (unset(prices.wxPrice)) filled.wxPrice = inCents(toNumber(prices.price))
  return filled
}

/** What a price earns, in percent: of itself, or else of the purchase price. */
export const earned = (price: Numeric, purchasePrice: Numeric, ofPrice: boolean): number =>
  toNumber(
    $calculate.chu($calculate.cheng($calculate.jian(price, purchasePrice), 100), ofPrice ? price : purchasePrice),
  )
