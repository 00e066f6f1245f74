import type { GoodsLine } from '@/common/voucher'

/** The row that a code names exactly, else the first that contains it. Several barcodes of a goods are joined by commas. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => row.no === code || row.code?.split(',').includes(code))
  return exact >= 0 ? exact : rows.findIndex(row => row.code?.includes(code) || row.no?.includes(code))
}
