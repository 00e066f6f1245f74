import { $calculate } from '@/common/calculate'
import type { GoodsLine } from '@/common/voucher'

/** Puts lines of one key together: the first takes the sums and keeps its place and its other fields. */
export function mergeLines(
  lines: readonly GoodsLine[],
  key: (line: GoodsLine) => string,
  sums: readonly ('count' | 'giftCount' | 'amount')[],
): GoodsLine[] {
  const merged = new Map<string, GoodsLine>()
  for (const line of lines) {
    const first = merged.get(key(line))
    if (first) for (const field of sums) first[field] = $calculate.jia(first[field], line[field])
    else merged.set(key(line), { ...line })
  }
  return [...merged.values()]
}

/** Same goods, same price as the line holds it, same production date. */
export const goodsPriceDate = (line: GoodsLine): string =>
  `${line.goodsItemId}-${line.price ?? ''}${line.productTime ?? ''}`
