import { isSameId } from '@/common/ids'
import type { FieldPrefix, GoodsLine } from '@/common/voucher'
import { removeBatch } from './batches'

type LocationField = 'locationId' | 'locationName' | 'locationNo'

/** Adds the prefix for a warehouse to the name of a location field: "in" and `locationId` become `inLocationId`. */
export const getLocationFieldName = (prefix: FieldPrefix, field: LocationField) =>
  (prefix ? `${prefix}L${field.slice(1)}` : field) as LocationField

/** Whether the products of a warehouse have changing locations. If so, every line of a document must name its location. */
export const usesDynamicLocations = (locationManage: unknown): boolean => Number(locationManage) === 2

/** Returns the mark after the name of a warehouse on the screen: 动 for changing locations, 固 for fixed ones. */
export const getLocationKindSuffix = (locationManage: unknown): string =>
  usesDynamicLocations(locationManage) ? '（动）' : Number(locationManage) ? '（固）' : ''

/** Returns the first of `lines` that has a different product in the location of `line`. A location can only contain one product. */
export function findOtherProductAtLocation(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  prefix: FieldPrefix = '',
): GoodsLine | undefined {
  const field = getLocationFieldName(prefix, 'locationId')
  const id = line[field]
  if (!id) return undefined
  return lines.find(other => isSameId(other[field], id) && !isSameId(other.goodsId, line.goodsId))
}

/**
 * Returns the line without its location and batch, because its warehouse changes. If it has two warehouses, `prefix` tells which one.
 */
export const removeLocationAndBatch = (line: GoodsLine, prefix: FieldPrefix = ''): GoodsLine => {
  const locationFields = (['locationId', 'locationName', 'locationNo'] as const).map(field =>
    getLocationFieldName(prefix, field),
  )
  return { ...removeBatch(line, prefix), ...Object.fromEntries(locationFields.map(field => [field, ''])) }
}
