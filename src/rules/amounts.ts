import { divide, multiply, roundHalfUp, roundLikeToFixed } from '@/common/calculate'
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
  formatIfKnown(baseUnits, () => formatTwoToFourDecimals(divide(baseUnits, toNumber(ratio) || 1)))

export const getLineQuantity = ({ count }: GoodsLine): number => toNumber(count)
/** Returns the quantity including free items. */
export const getQuantityWithGifts = ({ count, giftCount }: GoodsLine): number => toNumber(count) + toNumber(giftCount)

/** Whether a line has a quantity, of paid or free items. */
export const hasPaidOrFreeItems = (line: GoodsLine): boolean => toNumber(line.count) > 0 || toNumber(line.giftCount) > 0

/** Prices from the server are rounded to this number of decimals. */
const STORED_PRICE_DECIMALS = 4
/** Decimals of a price that is multiplied by a quantity afterwards: with fewer, the amount could be wrong by some cents. */
const EXACT_PRICE_DECIMALS = 8

/** Returns amount ÷ count. If the price would be rounded to 0, it gets eight decimals, so that the product doesn't look free. */
export function calculateUnitPrice(amount: unknown, count: unknown, decimals = STORED_PRICE_DECIMALS): string {
  const price = divide(amount, count)
  const roundedPrice = roundHalfUp(price, decimals).toFixed(decimals)
  const isRoundedToZero = toNumber(roundedPrice) === 0 && price > 0
  return isRoundedToZero ? price.toFixed(EXACT_PRICE_DECIMALS) : roundedPrice
}

/** Rounds a price to this number of decimals. If it would become 0, it gets eight decimals. */
export const roundPrice = (price: unknown, decimals = STORED_PRICE_DECIMALS): string =>
  calculateUnitPrice(price, 1, decimals)

/**
 * Whether two prices are equal when rounded to four decimals. The server rounds prices in this way, but the app also calculates exact ones.
 */
export const isSameRoundedPrice = (a: unknown, b: unknown): boolean => roundPrice(a) === roundPrice(b)

export const roundToCents = (amount: number): string => roundHalfUp(amount, 2).toFixed(2)
/** Returns count × price, rounded to cents. */
export const calculateAmount = (count: unknown, price: unknown): string => roundToCents(multiply(count, price))

/** The names of the line fields for a quantity, its price and the resulting amount. A line can have several such groups of fields. */
export type AmountFields = Readonly<Record<'countField' | 'priceField' | 'amountField', keyof GoodsLine>>
export const LINE_AMOUNT_FIELDS: AmountFields = { countField: 'count', priceField: 'price', amountField: 'amount' }
/** The fields for the amount that a distribution centre charges a store when a supplier delivers the products. */
export const DELIVERY_AMOUNT_FIELDS: AmountFields = {
  countField: 'count',
  priceField: 'deliveryPrice',
  amountField: 'deliveryAmount',
}

/** Returns the price of a line without the server's rounding. For 480 pieces that cost 3700.00, this is 3700 ÷ 480 instead of 7.7083. */
export function getExactPrice(line: GoodsLine, fields: AmountFields = LINE_AMOUNT_FIELDS): Numeric {
  const count = line[fields.countField]
  const price = line[fields.priceField] as Numeric
  const amount = line[fields.amountField]

  const isStoredPriceExact = calculateAmount(count, price) === money(amount)
  if (isStoredPriceExact) return price

  // 240 pieces at 7.7083 can't cost 3700.00, so this is still the amount of another quantity
  const matchesAmount =
    toNumber(count) > 0 && isSameNumber(calculateUnitPrice(amount, count, STORED_PRICE_DECIMALS), price)
  if (!matchesAmount) return price

  return calculateUnitPrice(amount, count, EXACT_PRICE_DECIMALS)
}

/** Calculates the amount of an edited line. If its quantity and price are the same as in the `originalLine`, the amount stays, too. */
export function calculateEditedAmount(
  line: GoodsLine,
  originalLine: GoodsLine,
  fields: AmountFields = LINE_AMOUNT_FIELDS,
): number {
  const count = toNumber(line[fields.countField])
  const originalCount = toNumber(originalLine[fields.countField])
  const originalAmount = toNumber(originalLine[fields.amountField])

  const hasSamePrice = isSameRoundedPrice(line[fields.priceField], originalLine[fields.priceField])
  const isUnchanged = hasSamePrice && count === originalCount && originalCount > 0
  // an original amount of 0 hasn't been calculated yet
  if (isUnchanged && originalAmount !== 0) return originalAmount

  // the price in the line may be rounded
  return multiply(count, getExactEditedPrice(line, originalLine, fields))
}

/**
 * Returns the price of an edited line without the server's rounding. A user who keeps or types the displayed price means the exact one: if
 * 480 pieces at 7.7083 cost 3700.00, 240 cost 1850.00, not 1849.99.
 */
function getExactEditedPrice(line: GoodsLine, originalLine: GoodsLine, fields: AmountFields): Numeric {
  const price = line[fields.priceField] as Numeric
  const originalCount = toNumber(originalLine[fields.countField])
  // without a price, each unit costs as much as before
  if (isMissing(price) && originalCount !== 0) return divide(originalLine[fields.amountField], originalCount)

  const hasSamePrice = isSameRoundedPrice(price, originalLine[fields.priceField])
  return hasSamePrice ? getExactPrice(originalLine, fields) : price
}

/** Returns the amount of a loaded line. Calculates it if the server sent 0, which can mean that nobody has entered an amount. */
export const getAmountOfLoadedLine = (line: GoodsLine, fields: AmountFields = LINE_AMOUNT_FIELDS): number =>
  roundHalfUp(calculateEditedAmount(line, line, fields), 2)

/**
 * Converts a quantity to base units. `ratio` is the number of base units in one unit of the product. Without a ratio, both units are the
 * same.
 */
export const toBaseUnits = (count: unknown, ratio: unknown): string => multiply(count, toNumber(ratio) || 1).toFixed(4)

/** Converts base units to the product's own unit. Without a ratio, both units are the same. */
export const toProductUnits = (baseUnits: unknown, ratio: unknown): string =>
  String(roundLikeToFixed(divide(baseUnits, toNumber(ratio) || 1), 4))

/**
 * Whether a quantity exceeds the stock, which is given in base units. Compares it with the rounded stock that the user sees. False if the
 * stock is unknown. Also false for a quantity of 0, which would otherwise exceed a negative stock.
 */
export const exceedsStock = (count: unknown, ratio: unknown, stock: unknown): boolean =>
  toNumber(count) > 0 && !isMissing(stock) && toNumber(count) > toNumber(toProductUnits(stock, ratio))

/**
 * Returns a line's quantity in base units, such as pieces, for a `count` in dozens. If the user has entered the pieces, they stay, because
 * `count` is rounded: 10 pieces are 0.8333 dozen, but 0.8333 dozen are only 9.9996 pieces.
 */
export function keepOrCalculateBaseUnits(enteredBaseUnits: unknown, count: unknown, ratio: unknown): string {
  const matchesCount = toNumber(toProductUnits(enteredBaseUnits, ratio)) === toNumber(count)
  const shouldKeep = isEntered(enteredBaseUnits) && matchesCount
  return shouldKeep ? toNumber(enteredBaseUnits).toFixed(4) : toBaseUnits(count, ratio)
}

/**
 * Returns the fields to change so that quantity × price is the amount: the price if there is an amount, otherwise the amount. With
 * `shouldCalculateMissingCount`, a missing quantity is calculated from both. Prices and quantities get this number of `decimals`.
 */
export function reconcilePriceWithAmount(
  line: GoodsLine,
  shouldCalculateMissingCount = false,
  decimals = 4,
): Partial<GoodsLine> {
  const { count, amount } = line
  if (toNumber(count) === 0) return shouldCalculateMissingCount ? calculateMissingCount(line, decimals) : {}
  if (isMissing(amount)) return { amount: calculateAmount(count, line.price) }
  // 3 pieces at 1.2346 cost 3.70, so the price becomes 1.2333
  if (toNumber(amount) > 0) return { price: calculateUnitPrice(amount, count, decimals) }
  return applyZeroAmount(line)
}

/** An amount of 0 that the user has typed makes the product free. Only a price such as 0.001 stays, because its amount is 0.00 anyway. */
function applyZeroAmount({ count, price, amount }: GoodsLine): Partial<GoodsLine> {
  const isMadeFree = isEntered(amount) && toNumber(calculateAmount(count, price)) > 0
  return isMadeFree ? { price: 0 } : {}
}

/** Returns the quantity as amount ÷ price. Nothing changes if one of them is missing. */
function calculateMissingCount(line: GoodsLine, decimals: number): Partial<GoodsLine> {
  const price = toNumber(line.price)
  const amount = toNumber(line.amount)
  const canCalculateCount = amount > 0 && price > 0
  return canCalculateCount ? { count: divide(amount, price).toFixed(decimals) } : {}
}

/** How the quantity of a line compares with the ordered quantity. */
export type QuantityStatus = 'missing' | 'differs' | 'complete'

export function compareWithOrderedQuantity({ count, purchaseCount }: GoodsLine): QuantityStatus {
  if (toNumber(count) === 0) return 'missing'
  return toNumber(count) === toNumber(purchaseCount) ? 'complete' : 'differs'
}

/** Calculates a value only once for each line. This is safe, because changed lines are always new objects. */
function cacheByLine(calculate: (line: GoodsLine) => number): (line: GoodsLine) => number {
  const results = new WeakMap<GoodsLine, number>()
  return line => {
    const cachedResult = results.get(line)
    if (cachedResult !== undefined) return cachedResult
    const result = calculate(line)
    results.set(line, result)
    return result
  }
}

/** Creates a function that returns the amount of a line: the one in `amountField`, or price × quantity if that is missing or 0. */
function createAmountGetter(
  priceField: 'price' | 'deliveryPrice' | 'outPrice' | 'inPrice' | 'stockCost',
  amountField?: 'amount' | 'deliveryAmount' | 'outAmount' | 'inAmount',
) {
  const multiplyPrice = cacheByLine(line => multiply(line[priceField], line.count))
  return (line: GoodsLine): number => {
    const storedAmount = amountField ? toNumber(line[amountField]) : 0
    return storedAmount === 0 ? multiplyPrice(line) : storedAmount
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
 * Creates a function that adds up a list without accumulating rounding errors. To be fast, it continues with the sum of the unchanged items
 * at the start. So pass a new array after each change, with new objects for the changed items.
 */
export function createRunningSum<T>(getValue: (item: T) => number): (items: readonly T[]) => number {
  let previousItems: readonly T[] = []
  // the sums of the first 0, 1, 2 … items
  const sums = [EMPTY_SUM]

  return items => {
    const unchangedCount = countEqualItemsAtStart(items, previousItems)
    // remove the sums that include changed items
    sums.length = unchangedCount + 1
    let currentSum = sums[unchangedCount] ?? EMPTY_SUM
    for (let index = unchangedCount; index < items.length; index++) {
      currentSum = addExactly(currentSum, getValue(items[index] as T))
      sums.push(currentSum)
    }

    previousItems = items
    return Number((currentSum.total + currentSum.roundingError).toFixed(8))
  }
}

function countEqualItemsAtStart<T>(one: readonly T[], other: readonly T[]): number {
  let count = 0
  const end = Math.min(one.length, other.length)
  while (count < end && one[count] === other[count]) count++
  return count
}

export const sum = <T>(items: readonly T[], value: (item: T) => number): number => createRunningSum(value)(items)
