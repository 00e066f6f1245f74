import type { GoodsLine } from '@/common/voucher'

const toLowerText = (text: unknown): string => String(text ?? '').toLowerCase()

/** Whether a text equals what the user typed. Ignores case, because phone keyboards start with lower-case letters. */
export const equalsIgnoringCase = (text: unknown, typed: string): boolean =>
  text != null && toLowerText(text) === toLowerText(typed)
/** Whether a text contains what the user typed. Ignores case. */
export const containsIgnoringCase = (text: unknown, typed: string): boolean =>
  toLowerText(text).includes(toLowerText(typed))

/** Whether a code is the number of a product or one of its barcodes, which are separated by commas. */
export const hasCode = (goods: GoodsLine, code: string): boolean =>
  equalsIgnoringCase(goods.no, code) || goods.code?.split(',').some(own => equalsIgnoringCase(own, code)) === true

/** Returns the index of the row with exactly this number or barcode. If there is none, of the first row that contains the code, or -1. */
export function findBestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => hasCode(row, code))
  return exact >= 0
    ? exact
    : rows.findIndex(row => containsIgnoringCase(row.code, code) || containsIgnoringCase(row.no, code))
}
