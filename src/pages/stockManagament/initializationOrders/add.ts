import { isSameId } from '@/common/ids'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  createEmployeeRow,
  createOptionRow,
  createTextHeaderRow,
  disablePickersAfterFirstSave,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, warehouseFields } from '@/documents/editor/organisation-rows'
import { removeLocationAndBatch } from '@/rules/locations'
import { StockInEdit, stockNumericFields } from '../stock-edit'
import { OpeningStockPopup } from './controlGood'

/** The ways to determine the opening stock: an import or a manual count. */
const stockSources = [{ text: '系统导入' }, { text: '人工盘点' }]
const stockSourceRow = createOptionRow('初始类型', stockSources, { textField: 'subReason', must: true })

/** The editor for the opening stock of a warehouse. */
export default class OpeningStock extends StockInEdit {
  override readonly hasKeypadSearch = 'ordered'
  override readonly numericFields = stockNumericFields

  readonly headerRows = disablePickersAfterFirstSave([
    createOrganisationRow('初始机构', { fieldsToClear: warehouseFields }),
    createWarehouseRow('初始仓库'),
    stockSourceRow,
    createEmployeeRow(),
    createTextHeaderRow('责任人', 'subName'),
    remarkRow,
    attachmentsRow,
  ])

  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择初始机构'),
    requireField('warehouseId', '请选择初始仓库'),
    requireField('subReason', '请选择初始类型'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  protected override getProductLookupFilters() {
    return { 'page.size': 10, hasStock: true }
  }

  /** Assigns the document's warehouse to a new line. The lookup searches all warehouses, so the found product can have a different one. */
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const { warehouseId, warehouseName } = this.form
    const isElsewhere = item.warehouseId && !isSameId(item.warehouseId, warehouseId)
    return isElsewhere ? { ...removeLocationAndBatch(item), warehouseId, warehouseName } : item
  }

  override control(operation: LineOperation) {
    return new OpeningStockPopup(this, operation)
  }
}
