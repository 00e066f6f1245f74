import { $calculate, roundHalfUp, roundLikeToFixed } from '@/common/calculate'
import { formatTwoToFourDecimals, money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'

/** Whether a value is missing. The number 0 counts as a value here. */
export const isMissing = (value: unknown): boolean => value === undefined || value === null || value === ''

/** Whether a value has been entered. The number 0 of a new line doesn't count, but a "0" that the user typed does. */
export const isEntered = (value: unknown): boolean => !isMissing(value) && value !== 0

/** Whether two values are the same number, such as 5, "5" and "5.00". False if one of them is missing. */
export const isSameNumber = (a: unknown, b: unknown): boolean =>
  !isMissing(a) && !isMissing(b) && toNumber(a) === toNumber(b)

/** Formats a quantity with `format`. An unknown quantity is shown as "--", so that it doesn't look like 0. */
export const formatIfKnown = (count: unknown, format: (count: unknown) => string): string =>
  isMissing(count) ? '--' : format(count)

/**
 * Formats a stock quantity in the product's own unit, such as boxes. The server sends it in base units, such as bottles. Shows up to four
 * decimals whatever the user's setting, because users who want to take the whole stock type the displayed number.
 */
export const formatStock = (baseUnits: unknown, ratio: unknown): string =>
  formatIfKnown(baseUnits, () => formatTwoToFourDecimals($calculate.chu(baseUnits, toNumber(ratio) || 1)))

export const getLineQuantity = ({ count }: GoodsLine): number => toNumber(count)
/** Returns the quantity including free items. */
export const getQuantityWithGifts = ({ count, giftCount }: GoodsLine): number => toNumber(count) + toNumber(giftCount)

/** Whether a line has a quantity, of paid or free items. */
export const hasQuantity = (line: GoodsLine): boolean => toNumber(line.count) > 0 || toNumber(line.giftCount) > 0

/** Returns amount ÷ count. If the price would be rounded to 0, it gets eight decimals, so that the product doesn't look free. */
export function calculateUnitPrice(amount: unknown, count: unknown, decimals = 4): string {
  const price = $calculate.chu(amount, count)
  const roundedPrice = roundHalfUp(price, decimals).toFixed(decimals)
  const isRoundedToZero = toNumber(roundedPrice) === 0 && price > 0
  return isRoundedToZero ? price.toFixed(8) : roundedPrice
}

/**
 * Whether two prices are equal when rounded to four decimals. The server rounds prices in this way, but the app also calculates exact ones.
 */
export const isSamePrice = (a: unknown, b: unknown): boolean => calculateUnitPrice(a, 1) === calculateUnitPrice(b, 1)

export const roundToCents = (amount: number): string => roundHalfUp(amount, 2).toFixed(2)
/** Returns count × price, rounded to cents. */
export const calculateAmount = (count: unknown, price: unknown): string => roundToCents($calculate.cheng(count, price))

/** The names of the line fields for a quantity, its price and the resulting amount. A line can have several such groups of fields. */
export type AmountFields = readonly [count: keyof GoodsLine, price: keyof GoodsLine, amount: keyof GoodsLine]
export const LINE_AMOUNT_FIELDS: AmountFields = ['count', 'price', 'amount']
/** The fields for the amount that a distribution centre charges a store when a supplier delivers the products. */
export const DELIVERY_AMOUNT_FIELDS: AmountFields = ['count', 'deliveryPrice', 'deliveryAmount']

/**
 * Returns the price of a line without the server's rounding. For example, 480 pieces for 3700.00 have a stored price of 7.7083, but 480 ×
 * 7.7083 is only 3699.98. The exact price is then 3700.00 ÷ 480.
 */
export function getExactPrice(line: GoodsLine, fields: AmountFields = LINE_AMOUNT_FIELDS): Numeric {
  const [count, price, amount] = fields.map(field => line[field] as Numeric)
  // if amount ÷ quantity doesn't round to the stored price, the amount belongs to another quantity
  const isMatchingPrice = toNumber(count) > 0 && isSameNumber(calculateUnitPrice(amount, count), price)
  if (!isMatchingPrice) return price

  const isAlreadyExact = calculateAmount(count, price) === money(amount)
  return isAlreadyExact ? price : calculateUnitPrice(amount, count, 8)
}

/**
 * Calculates the amount of an edited line. `originalLine` is the line before the edit:
 * 1. If neither price nor quantity has changed, the original amount stays.
 * 2. If the line has no price, the original amount is divided in proportion to the quantity.
 * 3. If the price hasn't changed, its exact value counts (see `getExactPrice`). If 480 pieces at 7.7083 cost 3700.00, 240 cost 1850.00.
 * 4. Otherwise, the amount is quantity × price.
 */
export function calculateEditedAmount(
  line: GoodsLine,
  originalLine: GoodsLine,
  fields: AmountFields = LINE_AMOUNT_FIELDS,
): number {
  const [count, price, amount] = fields
  const originalCount = toNumber(originalLine[count])
  const originalAmount = toNumber(originalLine[amount])
  // a user who types the displayed price means the exact one
  const hasSamePrice = isSamePrice(line[price], originalLine[price])
  const hasSameCount = originalCount > 0 && toNumber(line[count]) === originalCount

  // an original amount of 0 hasn't been calculated yet
  const isAmountCalculated = originalAmount !== 0
  if (hasSamePrice && hasSameCount && isAmountCalculated) return originalAmount

  if (isMissing(line[price]) && originalCount !== 0) {
    const amountPerUnit = $calculate.chu(originalAmount, originalCount)
    return $calculate.cheng(line[count], amountPerUnit)
  }

  const exactPrice = hasSamePrice ? getExactPrice(originalLine, fields) : line[price]
  return $calculate.cheng(line[count], exactPrice)
}

/** Returns the amount of a loaded line. Calculates it if the server sent 0, which can mean that nobody has entered an amount. */
export const getAmountOfLoadedLine = (line: GoodsLine, fields: AmountFields = LINE_AMOUNT_FIELDS): number =>
  roundHalfUp(calculateEditedAmount(line, line, fields), 2)

/**
 * Converts a quantity to base units. `ratio` is the number of base units in one unit of the product. Without a ratio, both units are the
 * same.
 */
export const toBaseUnits = (count: unknown, ratio: unknown): string =>
  $calculate.cheng(count, toNumber(ratio) || 1).toFixed(4)

/** Converts base units to the product's own unit. Without a ratio, both units are the same. */
export const toProductUnits = (baseUnits: unknown, ratio: unknown): string =>
  String(roundLikeToFixed($calculate.chu(baseUnits, toNumber(ratio) || 1), 4))

/**
 * Whether a quantity exceeds the stock, which is given in base units. Compares it with the rounded stock that the user sees. False if the
 * stock is unknown. Also false for a quantity of 0, which would otherwise exceed a negative stock.
 */
export const exceedsStock = (count: unknown, ratio: unknown, stock: unknown): boolean =>
  toNumber(count) > 0 && !isMissing(stock) && toNumber(count) > toNumber(toProductUnits(stock, ratio))

/**
 * Returns a line's quantity in base units when the user confirms the line. Entered base units stay if they match `count`. Calculating them
 * again would lose precision: 10 pieces are 0.8333 dozen, but 0.8333 dozen are only 9.9996 pieces.
 */
export function keepOrCalculateBaseUnits(enteredBaseUnits: unknown, count: unknown, ratio: unknown): string {
  const matchesCount = toProductUnits(enteredBaseUnits, ratio) === String(toNumber(count))
  if (isEntered(enteredBaseUnits) && matchesCount) return toNumber(enteredBaseUnits).toFixed(4)
  return toBaseUnits(count, ratio)
}

/**
 * Makes price and amount consistent when the user confirms a line, and returns the fields to change. For example, 3 pieces at 1.2346 cost
 * 3.70, so the price becomes 1.2333. Without a quantity, price and amount stay, but the quantity can be calculated from them. `decimals`
 * applies to calculated prices and quantities.
 */
export function reconcilePriceWithAmount(
  line: GoodsLine,
  shouldCalculateMissingCount = false,
  decimals = 4,
): Partial<GoodsLine> {
  const count = toNumber(line.count)
  const price = toNumber(line.price)
  const amount = toNumber(line.amount)

  if (count === 0) return shouldCalculateMissingCount ? calculateMissingCount(amount, price, decimals) : {}
  if (amount > 0) return { price: calculateUnitPrice(amount, count, decimals) }

  const calculatedAmount = calculateAmount(count, price)
  if (isMissing(line.amount)) return { amount: calculatedAmount }

  // The amount is 0. If the user has typed that, the product is free, so its price becomes 0, too. But the price stays in two cases:
  // - Nobody has typed the amount. It is the number 0 of a new line then (see `isEntered`).
  // - Quantity × price is also 0, for example because it is less than half a cent.
  const isFree = isEntered(line.amount) && toNumber(calculatedAmount) > 0
  return isFree ? { price: 0 } : {}
}

/** Returns the quantity as amount ÷ price. Nothing changes if one of them is missing. */
function calculateMissingCount(amount: number, price: number, decimals: number): Partial<GoodsLine> {
  const canCalculateCount = amount > 0 && price > 0
  return canCalculateCount ? { count: $calculate.chu(amount, price).toFixed(decimals) } : {}
}

/** How the quantity of a line compares with the ordered quantity. */
export type QuantityStatus = 'missing' | 'differs' | 'complete'

export function compareWithOrderedQuantity({ count, purchaseCount }: GoodsLine): QuantityStatus {
  if (toNumber(count) === 0) return 'missing'
  return toNumber(count) === toNumber(purchaseCount) ? 'complete' : 'differs'
}

/**
 * Creates a function that returns the amount of a line. If the line's amount is missing or 0, that function calculates price × quantity and
 * caches the result for the line object.
 */
function createAmountGetter(
  price: 'price' | 'deliveryPrice' | 'outPrice' | 'inPrice' | 'stockCost',
  amount?: 'amount' | 'deliveryAmount' | 'outAmount' | 'inAmount',
) {
  const calculatedAmounts = new WeakMap<GoodsLine, number>()
  return (line: GoodsLine): number => {
    const storedAmount = amount ? toNumber(line[amount]) : 0
    if (storedAmount !== 0) return storedAmount

    const cachedAmount = calculatedAmounts.get(line)
    if (cachedAmount !== undefined) return cachedAmount
    const calculatedAmount = $calculate.cheng(line[price], line.count)
    calculatedAmounts.set(line, calculatedAmount)
    return calculatedAmount
  }
}
export const getLineAmount = createAmountGetter('price', 'amount')
export const getDeliveryAmount = createAmountGetter('deliveryPrice', 'deliveryAmount')
export const getReturnAmount = createAmountGetter('outPrice', 'outAmount')
export const getReceivedAmount = createAmountGetter('inPrice', 'inAmount')
export const getStockValue = createAmountGetter('stockCost')

/** A sum of floating-point numbers, and how much was lost in it by rounding. */
interface ExactSum {
  readonly total: number
  readonly roundingError: number
}
const EMPTY_SUM: ExactSum = { total: 0, roundingError: 0 }

/** Adds a number to a sum, and also adds up what is lost by rounding (Neumaier's algorithm). */
function addExactly({ total, roundingError }: ExactSum, next: number): ExactSum {
  const newTotal = total + next
  // start with the larger number, because only its difference to the new total is exact
  const isTotalLarger = Math.abs(total) >= Math.abs(next)
  const lostPart = isTotalLarger ? total - newTotal + next : next - newTotal + total
  return { total: newTotal, roundingError: roundingError + lostPart }
}

/**
 * Creates a function that adds up the values of a list without accumulating rounding errors. To be fast in long documents, that function
 * starts from the first item that has changed since the last call. So it needs a new array after each change, and new objects for changed
 * items: changes inside the old ones aren't noticed.
 */
export function createRunningSum<T>(value: (item: T) => number): (items: readonly T[]) => number {
  let summedItems: readonly T[] = []
  // the sums of the first 0, 1, 2 … items
  const sums = [EMPTY_SUM]

  return items => {
    // find the first item that has changed
    let index = 0
    const summedCount = Math.min(items.length, summedItems.length)
    while (index < summedCount && items[index] === summedItems[index]) index++

    let currentSum = sums[index] ?? EMPTY_SUM
    while (index < items.length) {
      currentSum = addExactly(currentSum, value(items[index] as T))
      index++
      sums[index] = currentSum
    }

    summedItems = items
    return Number((currentSum.total + currentSum.roundingError).toFixed(8))
  }
}

export const sum = <T>(items: readonly T[], value: (item: T) => number): number => createRunningSum(value)(items)
