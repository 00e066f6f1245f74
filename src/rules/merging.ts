import { $calculate } from '@/common/calculate'
import type { GoodsLine } from '@/common/voucher'

/**
 * Puts lines of one key together: the first takes the sums and keeps its place and its other fields. The quantity in
 * small units, where lines have it, follows the quantity. A line that `stands` by itself is put into no earlier one;
 * those that follow are put into it.
 */
export function mergeLines(
  lines: readonly GoodsLine[],
  key: (line: GoodsLine) => string,
  sums: readonly ('count' | 'giftCount' | 'amount')[],
  stands: (line: GoodsLine) => boolean = () => false,
): GoodsLine[] {
  const merged: GoodsLine[] = []
  const firsts = new Map<string, GoodsLine>()
  for (const line of lines) {
    const first = stands(line) ? undefined : firsts.get(key(line))
    if (!first) {
      const copy = { ...line }
      merged.push(copy)
      firsts.set(key(line), copy)
    } else {
      for (const field of sums) first[field] = $calculate.jia(first[field], line[field])
      if (line.totalCount !== undefined) first.totalCount = $calculate.jia(first.totalCount, line.totalCount)
    }
  }
  return merged
}

/** Same goods, same price as the line holds it, same production date. */
export const goodsPriceDate = (line: GoodsLine): string =>
  `${line.goodsItemId}-${line.price ?? ''}${line.productTime ?? ''}`
