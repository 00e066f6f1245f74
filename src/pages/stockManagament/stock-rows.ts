import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, type HeaderRow, handlerRow, remark, text } from '@/documents/editor/header-rows'
import { organisation, type WarehouseOptions, warehouse } from '@/documents/editor/place-rows'

/**
 * Returns the header rows of a document that moves products into or out of a warehouse. Most labels start with `labelPrefix`: "报损" results
 * in "报损机构", "报损仓库", "报损日期", "报损人" and "报损原因".
 */
const createStockRows = (labelPrefix: string, warehouseRows: readonly HeaderRow[]): readonly HeaderRow[] => [
  organisation(`${labelPrefix}机构`),
  ...warehouseRows,
  date(`${labelPrefix}日期`),
  handlerRow(),
  text(`${labelPrefix}人`, 'subName'),
  text(`${labelPrefix}原因`, 'subReason'),
  remark,
  attachments,
]

export const createStockInRows = (labelPrefix: string, options?: WarehouseOptions) =>
  createStockRows(labelPrefix, [warehouse(`${labelPrefix}仓库`, options)])
export const createStockOutRows = (labelPrefix: string) =>
  createStockRows(labelPrefix, [warehouse(`${labelPrefix}仓库`), batchOut])

/** The header fields that are required before the user can enter lines. */
export const stockChecks: readonly Check[] = [
  ['merchantId', '请选择机构'],
  ['warehouseId', '请选择仓库'],
  ['purchaseId', '请选择经手人'],
]
