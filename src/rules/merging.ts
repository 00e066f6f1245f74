import { $calculate } from '@/common/calculate'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { lineAmount, priceFor, sameFigure } from './amounts'

/** How many there are, as far as lines say it: by themselves, as gifts, in small units, and of those that were ordered. */
const counts = ['count', 'giftCount', 'totalCount', 'purchaseCount'] as const

/** Whether a line says how many small units it has: a 0 says it only without a quantity. */
const tellsSmall = ({ count, totalCount }: GoodsLine): boolean => toNumber(totalCount) !== 0 || toNumber(count) === 0

/**
 * Puts lines of one key together: the first takes the sums and keeps its place and its other fields. A line that `stands` by
 * itself is put into no earlier one; those that follow are put into it.
 */
export function mergeLines(
  lines: readonly GoodsLine[],
  key: (line: GoodsLine) => string,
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
      const isTold = tellsSmall(first) && tellsSmall(line)
      first.amount = $calculate.jia(lineAmount(first), lineAmount(line))
      for (const field of counts) {
        if (line[field] !== undefined) first[field] = $calculate.jia(first[field], line[field])
      }
      // those of one line are not those of both
      if (!isTold) first.totalCount = undefined
      // a new retail price is the goods', on whichever of its lines it was typed
      const { salePrice, salePrice2 } = line
      if (toNumber(salePrice2) > 0 && !sameFigure(salePrice2, salePrice)) first.salePrice2 = salePrice2
    }
  }
  return merged
}

/** Same goods, same price as it reads, same production date; from one batch and in one location. */
export const sameStock = ({ goodsItemId, price, productTime, batchNo, locationId }: GoodsLine): string =>
  [goodsItemId, priceFor(price, 1), productTime, batchNo, locationId].join('-')
