import { $calculate } from '@/common/calculate'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { calculateUnitPrice, getLineAmount, isSameNumber } from './amounts'

/** The quantities that are added up when lines are merged: paid items, free items, small units and ordered items. */
const summedFields = ['count', 'giftCount', 'totalCount', 'purchaseCount'] as const

/** Whether the number of small units of a line is known. A 0 is only correct if the quantity is 0, too. */
const hasKnownSmallUnits = ({ count, totalCount }: GoodsLine): boolean =>
  toNumber(totalCount) !== 0 || toNumber(count) === 0

/**
 * Merges lines with the same key. The first line gets the totals, and keeps its position and its other fields. A line that must stay
 * separate isn't merged into an earlier one, but later lines are merged into it.
 */
export function mergeLines(
  lines: readonly GoodsLine[],
  key: (line: GoodsLine) => string,
  isSeparate: (line: GoodsLine) => boolean = () => false,
): GoodsLine[] {
  const merged: GoodsLine[] = []
  const firsts = new Map<string, GoodsLine>()
  for (const line of lines) {
    const first = isSeparate(line) ? undefined : firsts.get(key(line))
    if (!first) {
      const copy = { ...line }
      merged.push(copy)
      firsts.set(key(line), copy)
    } else {
      const isTold = hasKnownSmallUnits(first) && hasKnownSmallUnits(line)
      first.amount = $calculate.jia(getLineAmount(first), getLineAmount(line))
      for (const field of summedFields) {
        if (line[field] !== undefined) first[field] = $calculate.jia(first[field], line[field])
      }
      // the total is unknown if the small units of one line are
      if (!isTold) first.totalCount = undefined
      // a new retail price applies to the product, whichever of its lines it was typed in
      const { salePrice, salePrice2 } = line
      if (toNumber(salePrice2) > 0 && !isSameNumber(salePrice2, salePrice)) first.salePrice2 = salePrice2
    }
  }
  return merged
}

/** Returns a key that is the same for lines with the same product, price (to four decimals), production date, batch and location. */
export const getStockKey = ({ goodsItemId, price, productTime, batchNo, locationId }: GoodsLine): string =>
  [goodsItemId, calculateUnitPrice(price, 1), productTime, batchNo, locationId].join('-')
