import { isSameId } from '@/common/ids'
import type { FieldPrefix, GoodsLine } from '@/common/voucher'
import { removeBatch } from './batches'

type LocationField = 'locationId' | 'locationName' | 'locationNo'

/** Adds the prefix of a side to the name of a location field: "in" and `locationId` become `inLocationId`. */
export const getLocationField = (side: FieldPrefix, field: LocationField) =>
  (side ? `${side}L${field.slice(1)}` : field) as LocationField

/** Whether the products of a warehouse change their locations, so that every line must name one. */
export const hasMovingLocations = (locationManage: unknown): boolean => Number(locationManage) === 2

/** Returns the mark that is shown after the name of a warehouse: changing (动) or fixed (固) locations. */
export const getLocationMark = (locationManage: unknown): string =>
  hasMovingLocations(locationManage) ? '（动）' : Number(locationManage) ? '（固）' : ''

/** Returns the first line that has another product in the same location. A location can hold only one product. */
export function findLocationConflict(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  side: FieldPrefix = '',
): GoodsLine | undefined {
  const field = getLocationField(side, 'locationId')
  const id = line[field]
  if (!id) return undefined
  return lines.find(other => isSameId(other[field], id) && !isSameId(other.goodsId, line.goodsId))
}

/** Returns the line without its location and batch, for a change of its warehouse. `side` selects one if the line has two warehouses. */
export const removeLocationAndBatch = (line: GoodsLine, side: FieldPrefix = ''): GoodsLine => {
  const places = (['locationId', 'locationName', 'locationNo'] as const).map(field => getLocationField(side, field))
  return { ...removeBatch(line, side), ...Object.fromEntries(places.map(field => [field, ''])) }
}
