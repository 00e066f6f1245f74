import { byContent, type PagedContent, read } from '@/common/http'
import { sameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, keyOf, type Place } from '@/common/voucher'
import type { WarehouseRow } from '@/select-model'

/** What a warehouse row brings into a header, or into a line that has a warehouse of its own. */
export const takeWarehouse = (row: WarehouseRow): Place => ({
  warehouseId: row.id,
  warehouseName: row.name,
  locationManage: row.locationManage,
  hasBatch: row.hasBatch,
  warehouseBatchOutWay: keyOf(row.batchOutWay),
})

/** The warehouse of a document, or a goods, that names it. What one that isn't listed keeps is told by the source itself. */
export async function readWarehouse(
  source: Pick<DocumentRow, 'merchantId' | 'batchOutWay'> & Place,
): Promise<Place | undefined> {
  const { warehouseId = '', warehouseName = '', locationManage, hasBatch } = source
  const query = { orgId: source.merchantId, keyword: warehouseName, 'page.pn': 1, 'page.size': 50 }
  const found = await read<PagedContent<WarehouseRow>>('base/warehouses', query, byContent)
  const row = found?.content?.find(row => sameId(row.id, warehouseId))
  if (row) return takeWarehouse(row)
  const warehouseBatchOutWay = keyOf(source.warehouseBatchOutWay ?? source.batchOutWay)
  return found && { warehouseId, warehouseName, locationManage, hasBatch, warehouseBatchOutWay }
}

/** A goods that was looked up for a centre and a store has the store's stock where a line has the centre's. */
export const withBothStocks = (goods: GoodsLine): GoodsLine => ({
  ...goods,
  merchantStockCount: goods.stockCount,
  stockCount: goods.centreStockCount,
})
