import { loadContentOrShowError, type PagedContent, treatContentAsSuccess } from '@/common/http'
import { isSameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, getEnumKey, type WarehouseFields } from '@/common/voucher'
import type { WarehouseRow } from '@/select-model'

/** Converts a row of the warehouse picker to the fields of a document's header, or of a line that has its own warehouse. */
export const toWarehouseFields = (row: WarehouseRow): WarehouseFields => ({
  warehouseId: row.id,
  warehouseName: row.name,
  locationManage: row.locationManage,
  hasBatch: row.hasBatch,
  warehouseBatchOutWay: getEnumKey(row.batchOutWay),
})

/** Loads the warehouse of a document or line. If the server's list doesn't contain it, returns the values from `source`. */
export async function loadWarehouse(
  source: Pick<DocumentRow, 'merchantId' | 'batchOutWay'> & WarehouseFields,
): Promise<WarehouseFields | undefined> {
  const { warehouseId = '', warehouseName = '', locationManage, hasBatch } = source
  const query = { orgId: source.merchantId, keyword: warehouseName, 'page.pn': 1, 'page.size': 50 }
  const page = await loadContentOrShowError<PagedContent<WarehouseRow>>('base/warehouses', query, {
    successRule: treatContentAsSuccess,
  })
  if (!page) return undefined

  const row = page.content?.find(row => isSameId(row.id, warehouseId))
  if (row) return toWarehouseFields(row)

  // The server calls this method `batchOutWay`. If the warehouse's one is unknown, use the one that applied to the document.
  const batchSelectionMethod = source.warehouseBatchOutWay ?? source.batchOutWay
  return {
    warehouseId,
    warehouseName,
    locationManage,
    hasBatch,
    warehouseBatchOutWay: getEnumKey(batchSelectionMethod),
  }
}

/**
 * Moves a product's stock levels to the fields that a document line uses for them. This is for documents with a distribution centre and a
 * store. In a product from the server, `stockCount` is the store's stock. In a line, it is the distribution centre's stock.
 */
export const renameStockFieldsForLine = (goods: GoodsLine): GoodsLine => ({
  ...goods,
  merchantStockCount: goods.stockCount,
  stockCount: goods.centreStockCount,
})
