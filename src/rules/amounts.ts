import { $calculate, fixed, rounded } from '@/common/calculate'
import { money, type Numeric, toNumber, whole } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'

/** Whether a quantity has been set: the number 0 of a new line is none, a typed "0" is one. */
export const isSet = (value: unknown): boolean => value !== undefined && value !== null && value !== '' && value !== 0

/** Whether a value was never given: a stored 0 was. */
export const isMissing = (value: unknown): boolean => value === undefined || value === null || value === ''

/** Whether a figure says the same in two forms: what was loaded as 5, or as "5.00", is typed as "5". */
export const sameFigure = (one: unknown, other: unknown): boolean =>
  !isMissing(one) && !isMissing(other) && toNumber(one) === toNumber(other)

/** How many there are, where that is known: not knowing is not none. */
export const ifKnown = (count: unknown, show: (count: unknown) => string): string =>
  isMissing(count) ? '--' : show(count)

/**
 * A stock in small units, as so many of the goods' own unit: to the gram, whatever decimals the user has set, for who takes all
 * of it types what he reads.
 */
export const stockInUnits = (small: unknown, ratio: unknown): string =>
  ifKnown(small, () => whole($calculate.chu(small, toNumber(ratio) || 1)))

export const countOf = ({ count }: GoodsLine): number => toNumber(count)
/** How many there are with those that are given. */
export const countWithGifts = ({ count, giftCount }: GoodsLine): number => toNumber(count) + toNumber(giftCount)

/** Whether a line has received a quantity, be it as a gift. */
export const hasQuantity = (line: GoodsLine): boolean => toNumber(line.count) > 0 || toNumber(line.giftCount) > 0

/** What one costs where so many cost an amount. What costs something never costs nothing, however little that is. */
export function priceFor(amount: unknown, count: unknown, decimals = 4): string {
  const price = $calculate.chu(amount, count)
  const text = rounded(price, decimals).toFixed(decimals)
  return toNumber(text) === 0 && price > 0 ? price.toFixed(8) : text
}

/** Whether two prices read alike: one of them may be as exact as the other was before it was stored. */
export const samePrice = (one: unknown, other: unknown): boolean => priceFor(one, 1) === priceFor(other, 1)

/** An amount as it is paid. */
export const inCents = (amount: number): string => rounded(amount, 2).toFixed(2)
/** count × price, in cents. */
export const amountOf = (count: unknown, price: unknown): string => inCents($calculate.cheng(count, price))

/** What a line calls a quantity, its price and what that costs. */
export type Cost = readonly [count: keyof GoodsLine, price: keyof GoodsLine, amount: keyof GoodsLine]
export const PAID: Cost = ['count', 'price', 'amount']
/** What a centre asks for what a supplier has brought. */
export const DELIVERED: Cost = ['count', 'deliveryPrice', 'deliveryAmount']

/**
 * The exact price in a document: 480 for 3700.00 are told as 7.7083 each, which would make 3699.98. Where amount / quantity
 * isn't the price, the amount is that of another quantity and says nothing.
 */
export function exactPrice(line: GoodsLine, cost: Cost = PAID): Numeric {
  const [count, price, amount] = cost.map(figure => line[figure] as Numeric)
  const fits = toNumber(count) > 0 && sameFigure(priceFor(amount, count), price)
  return fits && amountOf(count, price) !== money(amount) ? priceFor(amount, count, 8) : price
}

/**
 * What a line costs. 480 that came at 7.7083 for 3,700.00 still cost 3,700.00, and 240 of them 1,850.00: a price that reads as it
 * came stands for the exact one. An amount of 0 beside a price hasn't been worked out yet. What came without a price costs its
 * share of the amount.
 */
export function costOf(line: GoodsLine, came: GoodsLine, cost: Cost = PAID): number {
  const [count, price, amount] = cost
  // who types a price as he has read it means the exact one
  const isPrice = samePrice(line[price], came[price])
  const own = isPrice ? exactPrice(came, cost) : line[price]
  const each = isMissing(line[price]) && toNumber(came[count]) ? $calculate.chu(came[amount], came[count]) : own
  const isKnown = isPrice && toNumber(line[count]) === toNumber(came[count]) && toNumber(came[count]) > 0
  return (isKnown && toNumber(came[amount])) || $calculate.cheng(line[count], each)
}

/** What a line costs as it came: where nobody has entered an amount, a server may tell 0. */
export const toldAmount = (line: GoodsLine, cost: Cost = PAID): number => rounded(costOf(line, line, cost), 2)

/** A quantity in the goods' small unit; without a ratio it is that already. */
export const smallUnits = (count: unknown, ratio: unknown): string =>
  $calculate.cheng(count, toNumber(ratio) || 1).toFixed(4)

/** The quantity that so many small units are; without a ratio it is that already. */
export const fromSmallUnits = (small: unknown, ratio: unknown): string =>
  String(fixed($calculate.chu(small, toNumber(ratio) || 1), 4))

/**
 * Whether that many are more than a stock in small units, as that is shown, where it is known. None are never too many: books
 * can be below 0.
 */
export const exceedsStock = (count: unknown, ratio: unknown, stock: unknown): boolean =>
  toNumber(count) > 0 && !isMissing(stock) && toNumber(count) > toNumber(fromSmallUnits(stock, ratio))

/**
 * The small units of a confirmed line. Those given stay if they make its quantity: 10 pieces of a dozen are 0.8333 of
 * it, which alone would come back as 9.9996.
 */
export function agreeSmallUnits(small: unknown, count: unknown, ratio: unknown): string {
  const kept = isSet(small) && fromSmallUnits(small, ratio) === String(toNumber(count))
  return kept ? toNumber(small).toFixed(4) : smallUnits(count, ratio)
}

/**
 * Brings price and amount into agreement when a line is confirmed: 3 at 1.2346 make 3.70, so the price is 1.2333.
 * A line without a quantity keeps its price. With `countFromAmount` an amount and a price give the missing quantity.
 * What is worked out has so many decimals.
 */
export function agreePrice(line: GoodsLine, countFromAmount = false, decimals = 4): Partial<GoodsLine> {
  const [count, price, amount] = [line.count, line.price, line.amount].map(toNumber) as [number, number, number]
  if (count === 0) {
    const gives = countFromAmount && amount > 0 && price > 0
    return gives ? { count: $calculate.chu(amount, price).toFixed(decimals) } : {}
  }
  if (amount > 0) return { price: priceFor(amount, count, decimals) }
  const worth = amountOf(count, price)
  if (isMissing(line.amount)) return { amount: worth }
  // an amount that rounding made nothing says nothing of the price; one that was typed does
  return isSet(line.amount) && toNumber(worth) > 0 ? { price: 0 } : {}
}

/** How a line's quantity stands to what its source document ordered. */
export type Tone = 'missing' | 'differs' | 'complete'

export function orderedTone({ count, purchaseCount }: GoodsLine): Tone {
  if (toNumber(count) === 0) return 'missing'
  return toNumber(count) === toNumber(purchaseCount) ? 'complete' : 'differs'
}

/**
 * What a line costs: the amount that it holds and sends. Where it holds none, which may come as 0, its quantity is multiplied
 * with the price, once for each record.
 */
function worthAt(
  price: 'price' | 'deliveryPrice' | 'outPrice' | 'inPrice' | 'stockCost',
  amount?: 'amount' | 'deliveryAmount' | 'outAmount' | 'inAmount',
) {
  const products = new WeakMap<GoodsLine, number>()
  return (line: GoodsLine): number => {
    const known = amount && toNumber(line[amount])
    if (known) return known
    let product = products.get(line)
    if (product === undefined) {
      product = $calculate.cheng(line[price], line.count)
      products.set(line, product)
    }
    return product
  }
}
export const lineAmount = worthAt('price', 'amount')
export const deliveredAmount = worthAt('deliveryPrice', 'deliveryAmount')
export const returnedAmount = worthAt('outPrice', 'outAmount')
export const receivedAmount = worthAt('inPrice', 'inAmount')
export const stockWorth = worthAt('stockCost')

/**
 * The sum of many decimals without the drift of binary fractions. Items are replaced whole, as lines are, so it goes on
 * from the first that has changed since the last time: a long document is summed at each stored line.
 */
export function runningSum<T>(value: (item: T) => number): (items: readonly T[]) => number {
  let summed: readonly T[] = []
  const totals = [0]
  const lost = [0]
  return items => {
    let at = 0
    while (at < items.length && at < summed.length && items[at] === summed[at]) at++
    let total = totals[at] ?? 0
    let rest = lost[at] ?? 0
    while (at < items.length) {
      const next = value(items[at] as T)
      const raised = total + next
      rest += Math.abs(total) >= Math.abs(next) ? total - raised + next : next - raised + total
      total = raised
      at++
      totals[at] = total
      lost[at] = rest
    }
    summed = items
    return Number((total + rest).toFixed(8))
  }
}

export const sum = <T>(items: readonly T[], value: (item: T) => number): number => runningSum(value)(items)
