import type { GoodsLine } from '@/common/voucher'

const toLowerCaseString = (text: unknown): string => String(text ?? '').toLowerCase()

/**
 * Whether a value equals what the user typed. Ignores case: codes can contain capitals, but phone keyboards start with lower-case letters.
 */
export const equalsIgnoringCase = (text: unknown, typed: string): boolean =>
  text != null && toLowerCaseString(text) === toLowerCaseString(typed)
export const containsIgnoringCase = (text: unknown, typed: string): boolean =>
  toLowerCaseString(text).includes(toLowerCaseString(typed))

/** Whether a code is the product's number or one of its barcodes, which are in one field, separated by commas. */
export const hasCode = (goods: GoodsLine, code: string): boolean =>
  equalsIgnoringCase(goods.no, code) || goods.code?.split(',').some(own => equalsIgnoringCase(own, code)) === true

/**
 * Returns the index of the first row with exactly this product number or barcode. If there is none, a number or barcode that only contains
 * the code is enough. The result is -1 if no row matches.
 */
export function findBestMatchIndex(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => hasCode(row, code))
  return exact >= 0
    ? exact
    : rows.findIndex(row => containsIgnoringCase(row.code, code) || containsIgnoringCase(row.no, code))
}
