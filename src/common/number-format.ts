import { getUserInfo, isPriceHidden, type PriceKind } from './session'

/** A numeric value from the keypad, a form or the server. It can be a string such as "12.50", or missing. */
export type Numeric = number | string | null | undefined

/** Converts a value to a number. A missing value, or a string that isn't a number, becomes 0. */
export function toNumber(value: unknown): number {
  const number = Number(value || 0)
  return Number.isFinite(number) ? number : 0
}

/** Formats amounts, prices and quantities. A value that isn't a number is shown as zero, and zero never has a minus sign. */
function formatFixed(value: unknown, digits = 2): string {
  const text = toNumber(value).toFixed(digits)
  return Number(text) === 0 ? (0).toFixed(digits) : text
}

export const money = (value: unknown, digits?: number): string => formatFixed(value, digits || 2)

const MAX_DECIMALS = 4

type DecimalsSetting = 'ORDER_COUNT_ACCURACY' | 'ORDER_PRICE_ACCURACY'
/** Returns the number of decimals in one of the user's settings, or undefined if that setting is missing. */
function getDecimalsSetting(setting: DecimalsSetting): number | undefined {
  const decimals = getUserInfo().settings?.[setting] ?? ''
  if (decimals === '') return undefined
  return Math.min(Math.max(Math.trunc(toNumber(decimals)), 0), 20)
}
export const getPriceDecimals = (): number => getDecimalsSetting('ORDER_PRICE_ACCURACY') ?? MAX_DECIMALS

/** Formats a number with the decimals of the user's setting. Without one, the number has up to four, and no trailing zeros. */
function formatWithDecimalsSetting(setting: DecimalsSetting, value: unknown): string {
  const decimals = getDecimalsSetting(setting)
  if (decimals !== undefined) return formatFixed(value, decimals)
  return String(toNumber(formatFixed(value, MAX_DECIMALS)))
}
export const countFormat = (value: unknown): string => formatWithDecimalsSetting('ORDER_COUNT_ACCURACY', value)
/** Formats a price that everybody may see, or another number that has as many decimals as prices. */
export const formatWithPriceDecimals = (value: unknown): string =>
  formatWithDecimalsSetting('ORDER_PRICE_ACCURACY', value)

/** Formats a number with two to four decimals, depending on how many it has: 5.425 stays 5.425, and 16.9000 becomes 16.90. */
export function formatTwoToFourDecimals(value: unknown): string {
  const [, decimals = ''] = String(toNumber(formatFixed(value, MAX_DECIMALS))).split('.')
  return money(value, Math.max(decimals.length, 2))
}

/** Shown instead of a price or amount that the user may not see. */
export const HIDDEN_PRICE = '--'
/** Formats a price, or returns "--" if the user may not see prices of this kind. If `kind` is null, everybody may see the price. */
export const priceFormat = (value: unknown, kind: PriceKind | null): string =>
  isPriceHidden(kind) ? HIDDEN_PRICE : formatWithPriceDecimals(value)
/** Formats an amount that was calculated from a price of this kind. Returns "--" if the user may not see the price. */
export const formatAmount = (value: unknown, kind: PriceKind | null): string =>
  isPriceHidden(kind) ? HIDDEN_PRICE : money(value)

/**
 * Formats a price with two to four decimals, for screens where users look up prices. With only two decimals, the price could differ from
 * the one in the document that set it.
 */
export const formatExactPrice = (value: unknown, kind: PriceKind | null): string =>
  isPriceHidden(kind) ? HIDDEN_PRICE : formatTwoToFourDecimals(value)

/** 0012.3 becomes 12.3, and .5 becomes 0.5. */
const correctLeadingZeros = (number: string) => number.replace(/^0*(?=\.)/, '0').replace(/^0+(?=[1-9])/, '')

/** Cleans up a typed or pasted number, and cuts off further decimals. For example, "1,280.005" becomes "1280.00". */
export function cleanDecimal(text: string, decimals = 2): string {
  // Chinese keyboards type full-width digits, and "。" as the decimal point
  const digitsAndPoints = text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[^\d.]/g, '')
    .replace(/\.{2,}/g, '.')

  // only the first decimal point counts: 1.2.3 becomes 1.2
  const [integer = '', fraction] = correctLeadingZeros(digitsAndPoints).split('.')
  if (fraction === undefined || decimals <= 0) return integer
  return `${integer}.${fraction.slice(0, decimals)}`
}
