import type { GoodsLine } from '@/common/voucher'

/** Whether a code is a goods' own. Several barcodes are joined by commas. */
export const isNamed = (goods: GoodsLine, code: string): boolean =>
  goods.no === code || goods.code?.split(',').includes(code) === true

/** The row that a code names exactly, else the first that contains it. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => isNamed(row, code))
  return exact >= 0 ? exact : rows.findIndex(row => row.code?.includes(code) || row.no?.includes(code))
}
