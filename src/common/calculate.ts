import Big from 'big.js'
import { toNumber } from './number-format'

const exact = (value: unknown) => new Big(toNumber(value))

/** Decimal arithmetic on numbers and their texts; an empty operand counts as 0. Division by zero gives NaN. */
export const $calculate = {
  /** a + b */
  jia: (a: unknown, b: unknown): number => exact(a).plus(exact(b)).toNumber(),
  /** a − b */
  jian: (a: unknown, b: unknown): number => exact(a).minus(exact(b)).toNumber(),
  /** a × b */
  cheng: (a: unknown, b: unknown): number => exact(a).times(exact(b)).toNumber(),
  /** a ÷ b */
  chu: (a: unknown, b: unknown): number => (toNumber(b) === 0 ? Number.NaN : exact(a).div(exact(b)).toNumber()),
}

/** The number that `value` shows with so many decimals. */
export const fixed = (value: number, digits: number): number => Number(value.toFixed(digits))
