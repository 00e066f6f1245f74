import type { GoodsLine } from '@/common/voucher'

/** The row that a code names exactly, else the first that contains it. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => row.code === code || row.no === code)
  return exact >= 0 ? exact : rows.findIndex(row => row.code?.includes(code) || row.no?.includes(code))
}
