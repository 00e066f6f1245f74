import { $calculate, fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { PriceKind } from '@/common/session'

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

/** The prices that are hidden from some users, whatever their level. */
const hidden: Partial<Record<string, PriceKind>> = {
  purchasePrice: 'PURCHASE_PRICE',
  deliveryPrice: 'DELIVERY_PRICE',
  wholesalePrice: 'WHOLESALE_PRICE',
}
export const kindOf = (price: PriceField): PriceKind | null => hidden[price.replace(/\d$/, '')] ?? null

/** A loaded record with the number 0 wherever a price is none: "0.00" would be taken for one that the user has typed. */
export const plainZeros = <Loaded extends object>(record: Loaded, fields: readonly (keyof Loaded)[]): Loaded => ({
  ...record,
  ...Object.fromEntries(fields.filter(field => record[field] && !toNumber(record[field])).map(field => [field, 0])),
})

/** Nothing, or the number 0 that stands for it; a typed "0" is a price. */
const unset = (price: Numeric) => price === undefined || price === null || price === '' || price === 0

/** A price with so much percent added, in whole cents; what costs less than one is not for nothing. */
function raised(price: Numeric, percent: number): number {
  const more = $calculate.cheng(price, 100 + percent) / 100
  return fixed(more, 2) || fixed(more, 4)
}

/**
 * How prices follow that nobody has entered: they are `as` another price, or that with so much percent `added`. The first line
 * that knows a price decides; one that others follow stands before them.
 */
export type Follows = readonly (readonly [field: PriceField, as: PriceField, added?: number])[]

/** A goods with the prices that follow from those that were entered. */
export function withPrices<Goods extends Prices>(goods: Goods, follows: Follows): Goods {
  const all = { ...goods }
  for (const [field, as, added] of follows) {
    if (unset(all[field])) all[field] = added === undefined ? all[as] : raised(all[as], added)
  }
  return all
}

/**
 * A new goods' prices follow the purchase price by the rates of their kinds, or else the retail price. Further levels are as the
 * first, and the mall's price is as the retail price. A kind without a rate follows nothing, unless `always`.
 */
export const byRates = (rates: Rates, always: boolean): Follows => [
  ...kinds.flatMap(({ fields: [first, ...further], rate }): Follows => {
    const added = toNumber(rates[rate])
    const levels = further.map(field => [field, first] as const)
    return added !== 0 || always ? [[first, 'purchasePrice', added], [first, 'price'], ...levels] : levels
  }),
  ['wxPrice', 'price'],
]

/** What a price earns, in percent: of itself, or else of the purchase price. */
export const earned = (price: Numeric, purchasePrice: Numeric, ofPrice: boolean): number =>
  toNumber(
    $calculate.chu($calculate.cheng($calculate.jian(price, purchasePrice), 100), ofPrice ? price : purchasePrice),
  )
