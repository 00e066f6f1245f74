import { standardSuccessRule } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { isSameProduct } from '@/documents/editor/goods-entry'
import {
  attachmentsRow,
  createDateHeaderRow,
  createEmployeeRow,
  createTextHeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, warehouseFields } from '@/documents/editor/organisation-rows'
import { getStockValue } from '@/rules/amounts'
import { hasCode } from '@/rules/best-match'
import { CountEdit, CountPopup } from '../count-edit'

/** The editor for a stock count without a count plan. */
export default class QuickCount extends CountEdit {
  readonly headerRows = [
    createOrganisationRow('盘点机构', { fieldsToClear: warehouseFields }),
    createWarehouseRow('盘点仓库'),
    createDateHeaderRow('盘点日期'),
    createEmployeeRow(),
    createTextHeaderRow('责任人', 'subName'),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择盘点机构'),
    requireField('warehouseId', '请选择盘点仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks: readonly Check[] = [
    requireField('merchantId', '请选择盘点机构'),
    requireField('warehouseId', '请选择盘点仓库'),
    requireField('orderTime', '请选择盘点日期'),
  ]

  override readonly pickerDocumentType = ''
  protected override readonly lookupSuccessRule = standardSuccessRule

  /** Opens the line that has exactly this code, so that the user can continue its count. Any other code is looked up in the catalogue. */
  override async getScanGoods(code: string) {
    const hasLineWithCode = this.tableData.some(line => hasCode(line, code))
    const hasOpenedLine = hasLineWithCode && (await this.openMatchingLine(code))
    if (!hasOpenedLine) await super.getScanGoods(code)
  }
  /** Opens the found product if it has exactly this code. Otherwise, a line whose barcode or number contains the code takes precedence. */
  protected override async openFoundProduct(item: GoodsLine | undefined, code: string) {
    const isExactMatch = item && hasCode(item, code)
    const hasOpenedLine = !isExactMatch && (await this.openMatchingLine(code))
    if (!hasOpenedLine) await super.openFoundProduct(item, code)
  }
  protected override async reportFailedLookup(code: string) {
    const hasOpenedLine = await this.openMatchingLine(code)
    if (!hasOpenedLine) await super.reportFailedLookup(code)
  }
  protected override findExistingLine(goods: GoodsLine) {
    return this.tableData.findIndex(line => isSameProduct(line, goods))
  }

  override control(operation: LineOperation) {
    return new QuickCountPopup(this, operation)
  }

  /** Returns the value of a counted quantity, calculated from the recorded cost of the product. */
  protected override readonly getLineAmount = getStockValue
  override readonly totalLabels = ['数量', '金额'] as const
}

class QuickCountPopup extends CountPopup {
  /**
   * Focuses no field in an existing line, so that a user who finds the same product on a second shelf doesn't overwrite the first count
   * without noticing.
   */
  override focusInitialField(): void {
    if (this.isAddingLine) super.focusInitialField()
  }
}
