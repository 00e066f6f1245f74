import { successByStatus } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { isSameProduct } from '@/documents/editor/goods-entry'
import { attachments, date, handlerRow, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { getStockValue } from '@/rules/amounts'
import { hasCode } from '@/rules/best-match'
import { CountEdit, CountPopup } from '../count-edit'

class QuickCountPopup extends CountPopup {
  /** Only focuses the quantity of a new line. Otherwise the count of a second shelf would replace the first one unnoticed. */
  override focusInitialField(): void {
    if (this.isNew) super.focusInitialField()
  }
}

/** The editor for a stock count without a count plan. */
export default class QuickCount extends CountEdit {
  readonly headerRows = [
    organisation('盘点机构', { dependentFields: warehouseFields }),
    warehouse('盘点仓库'),
    date('盘点日期'),
    handlerRow(),
    text('责任人', 'subName'),
    remark,
    attachments,
  ]

  readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择盘点机构'],
    ['warehouseId', '请选择盘点仓库'],
    ['purchaseId', '请选择经手人'],
  ]
  readonly saveChecks: readonly Check[] = [...this.nextChecks.slice(0, 2), ['orderTime', '请选择盘点日期']]

  override readonly pickerType = ''
  protected override readonly judgeLookup = successByStatus

  /** If a line has exactly this code, opens that line, so that the user can continue its count. */
  override async getScanGoods(code: string) {
    const listed = this.tableData.some(line => hasCode(line, code)) && (await this.openMatchingLine(code))
    if (!listed) await super.getScanGoods(code)
  }
  /** Opens a line whose barcode only contains the code if the catalogue has no product with exactly this code. */
  protected override async openFoundProduct(item: GoodsLine | undefined, code: string) {
    if ((item && hasCode(item, code)) || !(await this.openMatchingLine(code))) await super.openFoundProduct(item, code)
  }
  protected override async handleFailedLookup(code: string) {
    if (!(await this.openMatchingLine(code))) await super.handleFailedLookup(code)
  }
  protected override findExistingLine(goods: GoodsLine) {
    return this.tableData.findIndex(line => isSameProduct(line, goods))
  }

  override control(operation: LineOperation) {
    return new QuickCountPopup(this, operation)
  }

  /** The value of the counted products, calculated from their recorded cost. */
  protected override readonly getLineAmount = getStockValue
  override readonly totalLabels = ['数量', '金额'] as const
}
