import Big from 'big.js'
import { toNumber } from './number-format'

const exact = (value: unknown) => new Big(toNumber(value))

const SCALE = 10_000

/** a × b. Figures of up to four decimals, as nearly all are, multiply exactly as whole numbers: a long document has many. */
function product(a: number, b: number): number {
  const [scaledA, scaledB] = [Math.round(a * SCALE), Math.round(b * SCALE)]
  const scaled = scaledA * scaledB
  const whole = scaledA / SCALE === a && scaledB / SCALE === b && Number.isSafeInteger(scaled)
  return whole ? scaled / SCALE ** 2 : new Big(a).times(b).toNumber()
}

/** Decimal arithmetic on numbers and their texts; an empty operand counts as 0. Division by zero gives NaN. */
export const $calculate = {
  /** a + b */
  jia: (a: unknown, b: unknown): number => exact(a).plus(exact(b)).toNumber(),
  /** a − b */
  jian: (a: unknown, b: unknown): number => exact(a).minus(exact(b)).toNumber(),
  /** a × b */
  cheng: (a: unknown, b: unknown): number => product(toNumber(a), toNumber(b)),
  /** a ÷ b */
  chu: (a: unknown, b: unknown): number => (toNumber(b) === 0 ? Number.NaN : exact(a).div(exact(b)).toNumber()),
}

/** The number that `value` shows with so many decimals. */
export const fixed = (value: number, digits: number): number => Number(value.toFixed(digits))

/** Rounded to so many decimals as one does it by hand, half away from zero: 1.005 is 1.01. */
export const rounded = (value: unknown, digits: number): number => exact(value).round(digits).toNumber()
