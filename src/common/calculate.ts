import Big from 'big.js'
import { toNumber } from './number-format'

const toBigDecimal = (value: unknown) => new Big(toNumber(value))

const SCALE = 10_000

/**
 * Multiplies two numbers exactly. Numbers with at most four decimals are multiplied as integers: 1.5 × 0.1 as 15000 × 1000. In long
 * documents, this is faster than `Big`.
 */
function multiplyNumbers(a: number, b: number): number {
  const scaledA = Math.round(a * SCALE)
  const scaledB = Math.round(b * SCALE)
  const haveFourDecimalsAtMost = scaledA / SCALE === a && scaledB / SCALE === b
  const scaledProduct = scaledA * scaledB
  if (haveFourDecimalsAtMost && Number.isSafeInteger(scaledProduct)) return scaledProduct / SCALE ** 2

  return new Big(a).times(b).toNumber()
}

/** Exact decimal arithmetic on numbers and numeric strings. An empty operand counts as 0, and division by zero returns NaN. */
export const $calculate = {
  /** a + b */
  jia: (a: unknown, b: unknown): number => toBigDecimal(a).plus(toBigDecimal(b)).toNumber(),
  /** a − b */
  jian: (a: unknown, b: unknown): number => toBigDecimal(a).minus(toBigDecimal(b)).toNumber(),
  /** a × b */
  cheng: (a: unknown, b: unknown): number => multiplyNumbers(toNumber(a), toNumber(b)),
  /** a ÷ b */
  chu: (a: unknown, b: unknown): number =>
    toNumber(b) === 0 ? Number.NaN : toBigDecimal(a).div(toBigDecimal(b)).toNumber(),
}

/** The same operations under their English names, for use in calculations. */
export const { jia: add, jian: subtract, cheng: multiply, chu: divide } = $calculate

/** Rounds like `toFixed`, which works with the binary value of a number: 1.005 becomes 1, not 1.01. */
export const roundLikeToFixed = (value: number, digits: number): number => Number(value.toFixed(digits))

/** Rounds as people do it by hand, half away from zero: 1.005 becomes 1.01. */
export const roundHalfUp = (value: unknown, digits: number): number => toBigDecimal(value).round(digits).toNumber()
