import type { GoodsLine, LocationSide } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { locationClash, locationField } from '@/rules/locations'
import type { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

/**
 * Asks where a line's goods lie in each of its sides, if there are any; nothing when the user has given up. One location
 * serves one goods only, among `lines`. `scanned` holds the codes that wait, where goods are scanned.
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
    const taken = sides
      .map(side => {
        const prefix = side.saveTitle ?? side.title
        const name = placed?.[locationField(prefix, 'locationName')]
        return { side, name, by: locationClash(lines, placed as GoodsLine, prefix) }
      })
      .find(({ by }) => by)
    if (!taken) return placed
    refused = taken.side
    toastFailure(`库位【${taken.name}】已被商品【${taken.by?.name}】选择，请重新选择`, 3000)
  }
}
