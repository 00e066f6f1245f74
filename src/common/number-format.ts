import { userInfo } from './session'

/** A number as the keypad, a form or the server gives it: a number, its text, or nothing. */
export type Numeric = number | string | null | undefined

/** The number that a value stands for; nothing and text that is no number count as 0. */
export function toNumber(value: unknown): number {
  const number = Number(value || 0)
  return Number.isFinite(number) ? number : 0
}

/**
 * The display rule of every amount, price and quantity: what is no number shows as zero, and zero never has a minus.
 * Without `digits` the number keeps its own decimals.
 */
export function formatFixed(value: unknown, digits?: number): string {
  const number = toNumber(value)
  if (digits === undefined) return String(number || 0)
  const text = number.toFixed(digits)
  return Number(text) === 0 ? (0).toFixed(digits) : text
}

function accuracy(setting: unknown): number | undefined {
  const digits = Number(setting)
  return setting === undefined || setting === null || setting === '' || !(digits >= 0)
    ? undefined
    : Math.min(digits, 20)
}

export function countAccuracy(): number | undefined {
  return accuracy(userInfo().settings?.ORDER_COUNT_ACCURACY)
}

export function priceAccuracy(): number | undefined {
  return accuracy(userInfo().settings?.ORDER_PRICE_ACCURACY)
}

export const money = (value: unknown, digits?: number): string => formatFixed(value, digits || 2)
export const countFormat = (value: unknown): string => formatFixed(value, countAccuracy())
export const priceFormat = (value: unknown): string => formatFixed(value, priceAccuracy())

/** What remains of typed text as a number with at most two decimals: "0012.345" gives "12.34". */
export function cleanDecimal(text: string): string {
  const cleaned = text
    .replace(/[^\d.]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^0+(?=\.)/, '0')
    .replace(/^0+(?=[1-9])/, '')
  return /^\d+(\.\d{0,2})?/.exec(cleaned)?.[0] ?? ''
}
