import { isSameId } from '@/common/ids'
import type { FieldPrefix, GoodsLine } from '@/common/voucher'
import { removeBatch } from './batches'

type LocationField = 'locationId' | 'locationName' | 'locationNo'

/** Adds the prefix for a warehouse to the name of a location field: "in" and `locationId` become `inLocationId`. */
export const getLocationFieldName = (fieldPrefix: FieldPrefix, field: LocationField) =>
  (fieldPrefix ? `${fieldPrefix}L${field.slice(1)}` : field) as LocationField

/** Whether the products of a warehouse have changing locations. If so, every line of a document must name its location. */
export const usesDynamicLocations = (locationManage: unknown): boolean => Number(locationManage) === 2

/** Returns the mark after the name of a warehouse on the screen: 动 for changing locations, 固 for fixed ones. */
export function getLocationKindSuffix(locationManage: unknown): string {
  if (usesDynamicLocations(locationManage)) return '（动）'
  return Number(locationManage) ? '（固）' : ''
}

/** Returns the first line with another product in the location of `line`. A location can only contain one product. */
export function findOtherProductAtLocation(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  fieldPrefix: FieldPrefix = '',
): GoodsLine | undefined {
  const field = getLocationFieldName(fieldPrefix, 'locationId')
  const id = line[field]
  if (!id) return undefined
  return lines.find(other => isSameId(other[field], id) && !isSameId(other.goodsId, line.goodsId))
}

/** Returns the line without its location and batch, because its warehouse changes. */
export function removeLocationAndBatch(line: GoodsLine, fieldPrefix: FieldPrefix = ''): GoodsLine {
  const changedLine = removeBatch(line, fieldPrefix)
  for (const field of ['locationId', 'locationName', 'locationNo'] as const) {
    changedLine[getLocationFieldName(fieldPrefix, field)] = ''
  }
  return changedLine
}
