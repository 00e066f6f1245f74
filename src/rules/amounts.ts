import { $calculate, roundHalfUp, roundToFixed } from '@/common/calculate'
import { formatExact, money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'

/** Whether a value has been entered. The number 0 of a new line doesn't count, but a "0" that the user typed does. */
export const isEntered = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && value !== 0

/** Whether a value is missing. The number 0 counts as a value here. */
export const isMissing = (value: unknown): boolean => value === undefined || value === null || value === ''

/** Whether two values are the same number, such as 5, "5" and "5.00". False if one of them is missing. */
export const isSameNumber = (one: unknown, other: unknown): boolean =>
  !isMissing(one) && !isMissing(other) && toNumber(one) === toNumber(other)

/** Formats a quantity with `show`. An unknown quantity is shown as "--", so that it doesn't look like 0. */
export const formatIfKnown = (count: unknown, show: (count: unknown) => string): string =>
  isMissing(count) ? '--' : show(count)

/**
 * Converts a stock from small units to the product's own unit and formats it. Shows up to four decimals, whatever the user's setting,
 * because users type the displayed number to take the whole stock.
 */
export const formatStock = (small: unknown, ratio: unknown): string =>
  formatIfKnown(small, () => formatExact($calculate.chu(small, toNumber(ratio) || 1)))

export const getCount = ({ count }: GoodsLine): number => toNumber(count)
/** Returns the quantity including free items. */
export const getCountWithGifts = ({ count, giftCount }: GoodsLine): number => toNumber(count) + toNumber(giftCount)

/** Whether a line has a quantity, of paid or free items. */
export const hasQuantity = (line: GoodsLine): boolean => toNumber(line.count) > 0 || toNumber(line.giftCount) > 0

/** Returns the price of one item: amount ÷ count. A price that would be rounded to 0 gets eight decimals, so that nothing looks free. */
export function calculateUnitPrice(amount: unknown, count: unknown, decimals = 4): string {
  const price = $calculate.chu(amount, count)
  const text = roundHalfUp(price, decimals).toFixed(decimals)
  return toNumber(text) === 0 && price > 0 ? price.toFixed(8) : text
}

/** Whether two prices are the same to four decimals. One of them can be more exact, because the server rounds the prices it stores. */
export const isSamePrice = (one: unknown, other: unknown): boolean =>
  calculateUnitPrice(one, 1) === calculateUnitPrice(other, 1)

/** Rounds an amount to cents. */
export const roundToCents = (amount: number): string => roundHalfUp(amount, 2).toFixed(2)
/** Returns count × price, rounded to cents. */
export const calculateAmount = (count: unknown, price: unknown): string => roundToCents($calculate.cheng(count, price))

/** The names of the line fields that hold a quantity, its price and the resulting amount. */
export type AmountFields = readonly [count: keyof GoodsLine, price: keyof GoodsLine, amount: keyof GoodsLine]
export const LINE_AMOUNT_FIELDS: AmountFields = ['count', 'price', 'amount']
/** The fields for what a distribution centre charges for products that a supplier delivers. */
export const DELIVERY_AMOUNT_FIELDS: AmountFields = ['count', 'deliveryPrice', 'deliveryAmount']

/**
 * Returns the price of a line with more decimals than the server stores. 480 pieces for 3700.00 have a stored price of 7.7083, but
 * 480 × 7.7083 is only 3699.98. So the price is calculated as amount ÷ quantity. If the result doesn't match the stored price, the amount
 * belongs to another quantity, and the stored price is returned.
 */
export function getExactPrice(line: GoodsLine, cost: AmountFields = LINE_AMOUNT_FIELDS): Numeric {
  const [count, price, amount] = cost.map(figure => line[figure] as Numeric)
  const fits = toNumber(count) > 0 && isSameNumber(calculateUnitPrice(amount, count), price)
  return fits && calculateAmount(count, price) !== money(amount) ? calculateUnitPrice(amount, count, 8) : price
}

/**
 * Calculates the amount of an edited line, compared with the line as it was loaded. As long as the price is the same, its exact value
 * counts: if 480 pieces were loaded with a price of 7.7083 and an amount of 3,700.00, 240 pieces cost 1,850.00. A line without a price
 * costs its share of the loaded amount. A loaded amount of 0 next to a price has not been calculated yet, so it is ignored.
 */
export function calculateEditedAmount(
  line: GoodsLine,
  loadedLine: GoodsLine,
  cost: AmountFields = LINE_AMOUNT_FIELDS,
): number {
  const [count, price, amount] = cost
  // a user who types the displayed price means the exact one
  const isPrice = isSamePrice(line[price], loadedLine[price])
  const own = isPrice ? getExactPrice(loadedLine, cost) : line[price]
  const each =
    isMissing(line[price]) && toNumber(loadedLine[count]) ? $calculate.chu(loadedLine[amount], loadedLine[count]) : own
  const isKnown = isPrice && toNumber(line[count]) === toNumber(loadedLine[count]) && toNumber(loadedLine[count]) > 0
  return (isKnown && toNumber(loadedLine[amount])) || $calculate.cheng(line[count], each)
}

/** Returns the amount of a loaded line. Calculates it if the server sent 0, which can mean that nobody has entered an amount. */
export const getLoadedAmount = (line: GoodsLine, cost: AmountFields = LINE_AMOUNT_FIELDS): number =>
  roundHalfUp(calculateEditedAmount(line, line, cost), 2)

/** Converts a quantity to small units. Without a ratio, it is already in small units. */
export const toSmallUnits = (count: unknown, ratio: unknown): string =>
  $calculate.cheng(count, toNumber(ratio) || 1).toFixed(4)

/** Converts small units to the product's own unit. Without a ratio, both units are the same. */
export const fromSmallUnits = (small: unknown, ratio: unknown): string =>
  String(roundToFixed($calculate.chu(small, toNumber(ratio) || 1), 4))

/**
 * Whether a quantity exceeds a stock in small units, which is rounded as it is for display. False if the stock is unknown. Also false for
 * a quantity of 0, because a recorded stock can be negative.
 */
export const exceedsStock = (count: unknown, ratio: unknown, stock: unknown): boolean =>
  toNumber(count) > 0 && !isMissing(stock) && toNumber(count) > toNumber(fromSmallUnits(stock, ratio))

/**
 * Returns the small units of a confirmed line. Keeps the entered number if it matches the quantity: 10 pieces are 0.8333 dozen, which
 * would be converted back to 9.9996 pieces.
 */
export function reconcileSmallUnits(small: unknown, count: unknown, ratio: unknown): string {
  const kept = isEntered(small) && fromSmallUnits(small, ratio) === String(toNumber(count))
  return kept ? toNumber(small).toFixed(4) : toSmallUnits(count, ratio)
}

/**
 * Makes price and amount of a confirmed line consistent, and returns the fields to change. 3 pieces at 1.2346 cost 3.70, so the price
 * becomes 1.2333. A line without a quantity keeps its price. With `countFromAmount`, a missing quantity is calculated from amount and
 * price. `decimals` is the number of decimals of a calculated price or quantity.
 */
export function reconcilePrice(line: GoodsLine, countFromAmount = false, decimals = 4): Partial<GoodsLine> {
  const [count, price, amount] = [line.count, line.price, line.amount].map(toNumber) as [number, number, number]
  if (count === 0) {
    const gives = countFromAmount && amount > 0 && price > 0
    return gives ? { count: $calculate.chu(amount, price).toFixed(decimals) } : {}
  }
  if (amount > 0) return { price: calculateUnitPrice(amount, count, decimals) }
  const worth = calculateAmount(count, price)
  if (isMissing(line.amount)) return { amount: worth }
  // An amount of 0 that the user typed makes the product free. One that only results from rounding doesn't change the price.
  return isEntered(line.amount) && toNumber(worth) > 0 ? { price: 0 } : {}
}

/** How the quantity of a line compares with the ordered quantity. */
export type QuantityStatus = 'missing' | 'differs' | 'complete'

export function getQuantityStatus({ count, purchaseCount }: GoodsLine): QuantityStatus {
  if (toNumber(count) === 0) return 'missing'
  return toNumber(count) === toNumber(purchaseCount) ? 'complete' : 'differs'
}

/**
 * Creates a function that returns the amount of a line. If the line has none, or 0, the function calculates price × quantity, and caches
 * the result for that line object.
 */
function createAmountGetter(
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
export const getLineAmount = createAmountGetter('price', 'amount')
export const getDeliveryAmount = createAmountGetter('deliveryPrice', 'deliveryAmount')
export const getReturnAmount = createAmountGetter('outPrice', 'outAmount')
export const getReceivedAmount = createAmountGetter('inPrice', 'inAmount')
export const getStockValue = createAmountGetter('stockCost')

/**
 * Creates a function that sums up a list without accumulating rounding errors. Long documents are summed again after every edited line, so
 * each call continues from the first item that has changed since the last call. Changed items must therefore be new objects, as lines are.
 */
export function createRunningSum<T>(value: (item: T) => number): (items: readonly T[]) => number {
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

export const sum = <T>(items: readonly T[], value: (item: T) => number): number => createRunningSum(value)(items)
