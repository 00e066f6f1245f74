import type { GoodsLine } from '@/common/voucher'

const small = (text: unknown): string => String(text ?? '').toLowerCase()

/** Whether a text equals what the user typed. Ignores case, because phone keyboards start with lower-case letters. */
export const isText = (text: unknown, typed: string): boolean => text != null && small(text) === small(typed)
/** Whether a text contains what the user typed. Ignores case. */
export const hasText = (text: unknown, typed: string): boolean => small(text).includes(small(typed))

/** Whether a code is the number of a product or one of its barcodes, which are separated by commas. */
export const isNamed = (goods: GoodsLine, code: string): boolean =>
  isText(goods.no, code) || goods.code?.split(',').some(own => isText(own, code)) === true

/** Returns the index of the row with exactly this number or barcode. If there is none, of the first row that contains the code, or -1. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => isNamed(row, code))
  return exact >= 0 ? exact : rows.findIndex(row => hasText(row.code, code) || hasText(row.no, code))
}
