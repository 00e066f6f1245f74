import type { GoodsLine, LocationWarehouse } from '@/common/voucher'
import { openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { findOtherProductAtLocation, getLocationFieldName } from '@/rules/locations'
import type { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

/**
 * Asks for a line's storage location in each warehouse of `sides`. The user is asked again if another product in `lines` already has the
 * same location. `codeQueue` may already contain scanned locations. Returns the line with its locations, or undefined if the user cancels.
 */
export async function confirmLocation(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  sides: readonly LocationWarehouse[],
  codeQueue?: CodeQueue,
): Promise<GoodsLine | undefined> {
  if (sides.length === 0) return line

  let currentLine = line
  let rejectedSide: LocationWarehouse | undefined
  for (;;) {
    const newLine = await openDialog(WarehouseLocation, { line: currentLine, sides, rejectedSide, codeQueue })
    if (!newLine) return undefined

    const conflict = findLocationConflict(lines, newLine, sides)
    if (!conflict) return newLine
    toastFailure(`库位【${conflict.locationName}】已被商品【${conflict.product.name}】选择，请重新选择`, 3000)
    currentLine = newLine
    rejectedSide = conflict.side
  }
}

/** Returns the first warehouse of `sides` in which another product already has the line's location, if there is one. */
function findLocationConflict(lines: readonly GoodsLine[], line: GoodsLine, sides: readonly LocationWarehouse[]) {
  for (const side of sides) {
    const product = findOtherProductAtLocation(lines, line, side.fieldPrefix)
    if (product) return { side, product, locationName: line[getLocationFieldName(side.fieldPrefix, 'locationName')] }
  }
  return undefined
}
