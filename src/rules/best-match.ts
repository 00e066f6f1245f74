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
export function hasCode(goods: GoodsLine, code: string): boolean {
  if (equalsIgnoringCase(goods.no, code)) return true
  const barcodes = goods.code?.split(',') ?? []
  return barcodes.some(barcode => equalsIgnoringCase(barcode, code))
}

/** Returns the index of the first row with this product number or barcode, or else with one that contains it. -1 if none matches. */
export function findBestMatchIndex(rows: readonly GoodsLine[], code: string): number {
  const exactMatchIndex = rows.findIndex(row => hasCode(row, code))
  if (exactMatchIndex >= 0) return exactMatchIndex
  return rows.findIndex(row => containsIgnoringCase(row.code, code) || containsIgnoringCase(row.no, code))
}
