import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, type WarehouseOptions } from '@/documents/editor/organisation-rows'

/** Returns the header rows of a stock document. Most labels start with `labelPrefix`: "报损" results in "报损机构", "报损日期" and so on. */
const createStockHeaderRows = (labelPrefix: string, warehouseRows: readonly HeaderRow[]): readonly HeaderRow[] => [
  createOrganisationRow(`${labelPrefix}机构`),
  ...warehouseRows,
  createDateHeaderRow(`${labelPrefix}日期`),
  createEmployeeRow(),
  createTextHeaderRow(`${labelPrefix}人`, 'subName'),
  createTextHeaderRow(`${labelPrefix}原因`, 'subReason'),
  remarkRow,
  attachmentsRow,
]

export const createStockInHeaderRows = (labelPrefix: string, options?: WarehouseOptions) =>
  createStockHeaderRows(labelPrefix, [createWarehouseRow(`${labelPrefix}仓库`, options)])
export const createStockOutHeaderRows = (labelPrefix: string) =>
  createStockHeaderRows(labelPrefix, [createWarehouseRow(`${labelPrefix}仓库`), batchSelectionMethodRow])

/** The header fields that are required before the user can enter lines. */
export const stockHeaderChecks: readonly Check[] = [
  requireField('merchantId', '请选择机构'),
  requireField('warehouseId', '请选择仓库'),
  requireField('purchaseId', '请选择经手人'),
]
