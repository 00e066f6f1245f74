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

/** A document or line with its warehouse. */
type WarehouseSource = Pick<DocumentRow, 'merchantId' | 'batchOutWay'> & WarehouseFields

/** Loads the warehouse of a document or line. If the server's list doesn't contain it, returns the values from `source`. */
export async function loadWarehouse(source: WarehouseSource): Promise<WarehouseFields | undefined> {
  const { warehouseId = '', warehouseName = '' } = source
  const query = { orgId: source.merchantId, keyword: warehouseName, 'page.pn': 1, 'page.size': 50 }
  const page = await loadContentOrShowError<PagedContent<WarehouseRow>>('base/warehouses', query, {
    successRule: treatContentAsSuccess,
  })
  if (!page) return undefined

  const row = page.content?.find(row => isSameId(row.id, warehouseId))
  return row ? toWarehouseFields(row) : getWarehouseFields(source)
}
/** Returns the fields for the warehouse that a document or line already contains. */
function getWarehouseFields(source: WarehouseSource): WarehouseFields {
  const { warehouseId = '', warehouseName = '', locationManage, hasBatch } = source
  // if it isn't known how the warehouse chooses batches, use the way in which they were chosen for the document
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
