import { hidesPrice, type PriceKind, userInfo } from './session'

/** A number as the keypad, a form or the server gives it: a number, its text, or nothing. */
export type Numeric = number | string | null | undefined

/** The number that a value stands for; nothing and text that is no number count as 0. */
export function toNumber(value: unknown): number {
  const number = Number(value || 0)
  return Number.isFinite(number) ? number : 0
}

/** The display rule of every amount, price and quantity: what is no number shows as zero, and zero never has a minus. */
function formatFixed(value: unknown, digits = 2): string {
  const text = toNumber(value).toFixed(digits)
  return Number(text) === 0 ? (0).toFixed(digits) : text
}

export const money = (value: unknown, digits?: number): string => formatFixed(value, digits || 2)

const MOST_DECIMALS = 4

type Accuracy = 'ORDER_COUNT_ACCURACY' | 'ORDER_PRICE_ACCURACY'
/** The decimals that a setting of the user asks for; nothing where it isn't set. */
function accuracy(setting: Accuracy): number | undefined {
  const digits = userInfo().settings?.[setting] ?? ''
  return digits === '' ? undefined : Math.min(Math.max(Math.trunc(toNumber(digits)), 0), 20)
}
export const priceAccuracy = (): number => accuracy('ORDER_PRICE_ACCURACY') ?? MOST_DECIMALS

/** With the decimals that the user's setting asks for; where it isn't set, with those that say something: 0.4 is no 0. */
function formatBy(setting: Accuracy, value: unknown): string {
  const digits = accuracy(setting)
  return digits === undefined ? String(toNumber(formatFixed(value, MOST_DECIMALS))) : formatFixed(value, digits)
}
export const countFormat = (value: unknown): string => formatBy('ORDER_COUNT_ACCURACY', value)

/** A new value with every decimal that says something: a member price of 5.425 isn't one of 5.42, but 16.9000 is 16.90. */
export function whole(value: unknown): string {
  const [, decimals = ''] = String(toNumber(formatFixed(value, MOST_DECIMALS))).split('.')
  return money(value, Math.max(decimals.length, 2))
}

/** What stands for a figure that the user may not see. */
export const HIDDEN = '--'
/** A price, or what it makes of a quantity. Users from whom its kind is hidden see neither; null is never hidden. */
export const priceFormat = (value: unknown, kind: PriceKind | null): string =>
  hidesPrice(kind) ? HIDDEN : formatBy('ORDER_PRICE_ACCURACY', value)
export const amountFormat = (value: unknown, kind: PriceKind | null): string =>
  hidesPrice(kind) ? HIDDEN : money(value)

/** The price of a goods where it is looked up: as the document that has set it shows it. */
export const wholePrice = (value: unknown, kind: PriceKind | null): string => (hidesPrice(kind) ? HIDDEN : whole(value))

/**
 * What remains of typed text as a number with so many decimals at most: "0012.345" gives "12.34", ".5" is "0.5", and
 * "1,280.00" is 1280.00. The wide digits and stops of a Chinese keyboard count as their plain forms.
 */
export function cleanDecimal(text: string, decimals = 2): string {
  const cleaned = text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[^\d.]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^0*(?=\.)/, '0')
    .replace(/^0+(?=[1-9])/, '')
  const [number = ''] = /^\d+(\.\d*)?/.exec(cleaned) ?? []
  const point = number.indexOf('.')
  return point < 0 ? number : number.slice(0, decimals > 0 ? point + 1 + decimals : point)
}
