import { byContent, type PagedContent, read } from '@/common/http'
import { sameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, keyOf, type Place } from '@/common/voucher'
import type { WarehouseRow } from '@/select-model'

/** Converts a row of the warehouse picker to the fields of a document's header, or of a line that has its own warehouse. */
export const takeWarehouse = (row: WarehouseRow): Place => ({
  warehouseId: row.id,
  warehouseName: row.name,
  locationManage: row.locationManage,
  hasBatch: row.hasBatch,
  warehouseBatchOutWay: keyOf(row.batchOutWay),
})

/** Loads the warehouse that a document or line refers to. If the server doesn't list it, the fields come from `source` itself. */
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

/**
 * Moves the stocks of a product to the fields of a line. When a product is looked up for a distribution centre and a store,
 * `stockCount` is the store's stock. In a line, `stockCount` is the centre's.
 */
export const withBothStocks = (goods: GoodsLine): GoodsLine => ({
  ...goods,
  merchantStockCount: goods.stockCount,
  stockCount: goods.centreStockCount,
})
