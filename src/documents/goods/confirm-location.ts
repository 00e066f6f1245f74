import type { GoodsLine, LocationWarehouse } from '@/common/voucher'
import { openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { findOtherProductAtLocation, getLocationFieldName } from '@/rules/locations'
import type { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

/**
 * Asks for a line's storage location in each of the `warehouses`. The user is asked again if another product in `lines` already has the
 * same location. `codeQueue` may already contain scanned locations. Returns the line with its locations, or undefined if the user cancels.
 */
export async function confirmLocation(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  warehouses: readonly LocationWarehouse[],
  codeQueue?: CodeQueue,
): Promise<GoodsLine | undefined> {
  if (warehouses.length === 0) return line

  let currentLine = line
  let rejectedWarehouse: LocationWarehouse | undefined
  for (;;) {
    const newLine = await openDialog(WarehouseLocation, { line: currentLine, warehouses, rejectedWarehouse, codeQueue })
    if (!newLine) return undefined

    const conflict = findLocationConflict(lines, newLine, warehouses)
    if (!conflict) return newLine
    toastFailure(`库位【${conflict.locationName}】已被商品【${conflict.product.name}】选择，请重新选择`, 3000)
    currentLine = newLine
    rejectedWarehouse = conflict.warehouse
  }
}

/** If another product already has the line's location in a warehouse, returns this warehouse, the product and the location's name. */
function findLocationConflict(lines: readonly GoodsLine[], line: GoodsLine, warehouses: readonly LocationWarehouse[]) {
  for (const warehouse of warehouses) {
    const { fieldPrefix } = warehouse
    const product = findOtherProductAtLocation(lines, line, fieldPrefix)
    if (product) return { warehouse, product, locationName: line[getLocationFieldName(fieldPrefix, 'locationName')] }
  }
  return undefined
}
