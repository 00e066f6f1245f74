import type { GoodsLine } from '@/common/voucher'

const small = (text: unknown): string => String(text ?? '').toLowerCase()

/** Whether a text is what was typed, in capitals or not: phones begin with small letters. */
export const isText = (text: unknown, typed: string): boolean => text != null && small(text) === small(typed)
/** Whether a text contains what was typed, in capitals or not. */
export const hasText = (text: unknown, typed: string): boolean => small(text).includes(small(typed))

/** Whether a code is a goods' own. Several barcodes are joined by commas. */
export const isNamed = (goods: GoodsLine, code: string): boolean =>
  isText(goods.no, code) || goods.code?.split(',').some(own => isText(own, code)) === true

/** The row that a code names exactly, else the first that contains it. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => isNamed(row, code))
  return exact >= 0 ? exact : rows.findIndex(row => hasText(row.code, code) || hasText(row.no, code))
}
