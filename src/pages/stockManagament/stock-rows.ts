import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, type HeaderRow, handlerRow, remark, text } from '@/documents/editor/header-rows'
import { organisation, type WarehouseOptions, warehouse } from '@/documents/editor/place-rows'

/**
 * Returns the header rows of a document that moves products into or out of a warehouse. Most labels start with `action`: "报损" results in
 * "报损机构", "报损仓库", "报损日期", "报损人" and "报损原因".
 */
const createStockRows = (action: string, warehouseRows: readonly HeaderRow[]): readonly HeaderRow[] => [
  organisation(`${action}机构`),
  ...warehouseRows,
  date(`${action}日期`),
  handlerRow(),
  text(`${action}人`, 'subName'),
  text(`${action}原因`, 'subReason'),
  remark,
  attachments,
]

export const createStockInRows = (action: string, terms?: WarehouseOptions) =>
  createStockRows(action, [warehouse(`${action}仓库`, terms)])
export const createStockOutRows = (action: string) => createStockRows(action, [warehouse(`${action}仓库`), batchOut])

/** The header fields that are required before the user can enter lines. */
export const stockChecks: readonly Check[] = [
  ['merchantId', '请选择机构'],
  ['warehouseId', '请选择仓库'],
  ['purchaseId', '请选择经手人'],
]
