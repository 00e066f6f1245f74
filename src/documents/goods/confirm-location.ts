import type { GoodsLine, LocationSide } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { findLocationConflict, getLocationField } from '@/rules/locations'
import type { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

/**
 * Asks for a line's storage location in each warehouse of `sides`. Returns the line with its locations, or undefined if the user
 * cancels. If a location already belongs to another product in `lines`, the user is asked again. `scanned` is the queue of scanned
 * codes, in which the location's code may already be waiting.
 */
export async function confirmLocation(
  lines: readonly GoodsLine[],
  line: GoodsLine,
  sides: readonly LocationSide[],
  scanned?: CodeQueue,
): Promise<GoodsLine | undefined> {
  if (sides.length === 0) return line
  let placed: GoodsLine | undefined = line
  let refused: LocationSide | undefined
  for (;;) {
    placed = await open(WarehouseLocation, { line: placed, sides, refused, scanned })
    if (!placed) return undefined
    const conflict = sides
      .map(side => {
        const prefix = side.saveTitle ?? side.title
        const name = placed?.[getLocationField(prefix, 'locationName')]
        return { side, name, by: findLocationConflict(lines, placed as GoodsLine, prefix) }
      })
      .find(({ by }) => by)
    if (!conflict) return placed
    refused = conflict.side
    toastFailure(`库位【${conflict.name}】已被商品【${conflict.by?.name}】选择，请重新选择`, 3000)
  }
}
