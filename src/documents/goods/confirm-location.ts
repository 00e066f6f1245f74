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
  let placed: GoodsLine | undefined = line
  let rejectedSide: LocationWarehouse | undefined
  for (;;) {
    placed = await openDialog(WarehouseLocation, { line: placed, sides, rejectedSide, codeQueue })
    if (!placed) return undefined
    const conflict = sides
      .map(side => {
        const prefix = side.saveTitle ?? side.title
        const name = placed?.[getLocationFieldName(prefix, 'locationName')]
        return { side, name, by: findOtherProductAtLocation(lines, placed as GoodsLine, prefix) }
      })
      .find(({ by }) => by)
    if (!conflict) return placed
    rejectedSide = conflict.side
    toastFailure(`库位【${conflict.name}】已被商品【${conflict.by?.name}】选择，请重新选择`, 3000)
  }
}
