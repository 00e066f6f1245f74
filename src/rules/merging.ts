import { $calculate } from '@/common/calculate'
import type { GoodsLine } from '@/common/voucher'

/**
 * Puts lines of one key together: the first takes the sums and keeps its place and its other fields. The quantity in
 * small units and the ordered one, where lines have them, go with the quantity. A line that `stands` by itself is put
 * into no earlier one; those that follow are put into it.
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
      for (const field of ['totalCount', 'purchaseCount'] as const) {
        if (line[field] !== undefined) first[field] = $calculate.jia(first[field], line[field])
      }
    }
  }
  return merged
}

/** Same goods, same price as the line holds it, same production date; from one batch and in one location. */
export const sameStock = ({ goodsItemId, price, productTime, batchNo, locationId }: GoodsLine): string =>
  [goodsItemId, price, productTime, batchNo, locationId].join('-')
