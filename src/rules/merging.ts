import { add } from '@/common/calculate'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { getLineAmount, isSameNumber, roundPrice } from './amounts'

/** The quantities that are added up when lines are merged: paid items, free items, items in base units, and ordered items. */
const summedFields = ['count', 'giftCount', 'totalCount', 'purchaseCount'] as const

/** Whether the quantity in base units is known. It is unknown if `totalCount` is 0 or missing although `count` isn't 0. */
const isBaseUnitQuantityKnown = ({ count, totalCount }: GoodsLine): boolean =>
  toNumber(totalCount) !== 0 || toNumber(count) === 0

/**
 * Merges each line into the last one with the same key. Lines for which `isSeparate` is true, such as those from a receipt, aren't merged
 * into earlier ones, but later lines can be merged into them.
 */
export function mergeLines(
  lines: readonly GoodsLine[],
  getKey: (line: GoodsLine) => string,
  isSeparate: (line: GoodsLine) => boolean = () => false,
): GoodsLine[] {
  const mergedLines: GoodsLine[] = []
  const lastLinesByKey = new Map<string, GoodsLine>()
  for (const line of lines) {
    const key = getKey(line)
    const lastLine = lastLinesByKey.get(key)
    if (lastLine && !isSeparate(line)) {
      addToLine(lastLine, line)
      continue
    }

    const copy = { ...line }
    mergedLines.push(copy)
    lastLinesByKey.set(key, copy)
  }
  return mergedLines
}

/** Adds the quantities and the amount of `line` to `target`, which also gets a new retail price from `line`. */
function addToLine(target: GoodsLine, line: GoodsLine): void {
  const totals: Partial<GoodsLine> = { amount: add(getLineAmount(target), getLineAmount(line)) }
  for (const field of summedFields) {
    if (line[field] !== undefined) totals[field] = add(target[field], line[field])
  }
  // a sum with an unknown part is unknown, too
  const areBaseUnitsKnown = isBaseUnitQuantityKnown(target) && isBaseUnitQuantityKnown(line)
  if (!areBaseUnitsKnown) totals.totalCount = undefined

  Object.assign(target, totals)
  // a new retail price applies to the product, so keep it even if it was typed in the second line
  if (hasNewRetailPrice(line)) target.salePrice2 = line.salePrice2
}

/** Whether the user has changed the retail price: `salePrice2` is the new one, `salePrice` the old one. */
const hasNewRetailPrice = ({ salePrice, salePrice2 }: GoodsLine): boolean =>
  toNumber(salePrice2) > 0 && !isSameNumber(salePrice2, salePrice)

/** Returns the same key for lines with the same product, price (to four decimals), production date, batch and location. */
export const getMergeKey = ({ goodsItemId, price, productTime, batchNo, locationId }: GoodsLine): string =>
  [goodsItemId, roundPrice(price), productTime, batchNo, locationId].join('-')
