import { sameId } from '@/common/ids'
import type { GoodsLine, Side } from '@/common/voucher'
import { withoutBatch } from './batches'

type LocationField = 'locationId' | 'locationName' | 'locationNo'

/** The name under which a line holds a side's location: "in" and `locationId` give `inLocationId`. */
export const locationField = (side: Side, field: LocationField) =>
  (side ? `${side}L${field.slice(1)}` : field) as LocationField

/** Whether a warehouse's locations move, so that every line has to name one. */
export const hasMovingLocations = (locationManage: unknown): boolean => Number(locationManage) === 2

/** What stands beside a warehouse's name. */
export const locationMark = (locationManage: unknown): string =>
  hasMovingLocations(locationManage) ? '（动）' : Number(locationManage) ? '（固）' : ''

/** The first line that holds the same location for a different goods: a location serves one goods only. */
export function locationClash(lines: readonly GoodsLine[], line: GoodsLine, side: Side = ''): GoodsLine | undefined {
  const field = locationField(side, 'locationId')
  const id = line[field]
  if (!id) return undefined
  return lines.find(other => sameId(other[field], id) && !sameId(other.goodsId, line.goodsId))
}

/** A line without what it knew of a warehouse that it no longer lies in; `side` names the one of two. */
export const withoutPlace = (line: GoodsLine, side: Side = ''): GoodsLine => {
  const places = (['locationId', 'locationName', 'locationNo'] as const).map(field => locationField(side, field))
  return { ...withoutBatch(line, side), ...Object.fromEntries(places.map(field => [field, ''])) }
}
