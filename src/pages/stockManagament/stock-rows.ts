import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, type HeaderRow, handler, remark, text } from '@/documents/editor/header-rows'
import { organisation, type WarehouseTerms, warehouse } from '@/documents/editor/place-rows'

/**
 * Returns the header rows of a document that moves products into or out of a warehouse. Most labels start with `action`: "报损" results in
 * "报损机构", "报损仓库", "报损日期", "报损人" and "报损原因".
 */
const stockRows = (deed: string, place: readonly HeaderRow[]): readonly HeaderRow[] => [
  organisation(`${deed}机构`),
  ...place,
  date(`${deed}日期`),
  handler(),
  text(`${deed}人`, 'subName'),
  text(`${deed}原因`, 'subReason'),
  remark,
  attachments,
]

export const stockInRows = (deed: string, terms?: WarehouseTerms) => stockRows(deed, [warehouse(`${deed}仓库`, terms)])
export const stockOutRows = (deed: string) => stockRows(deed, [warehouse(`${deed}仓库`), batchOut])

/** The header fields that are required before the user can enter lines. */
export const stockChecks: readonly Check[] = [
  ['merchantId', '请选择机构'],
  ['warehouseId', '请选择仓库'],
  ['purchaseId', '请选择经手人'],
]
