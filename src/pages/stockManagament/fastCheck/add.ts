import { byStatus } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { isSameGoods } from '@/documents/editor/goods-entry'
import { attachments, date, handler, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { stockWorth } from '@/rules/amounts'
import { isNamed } from '@/rules/best-match'
import { CountEdit, CountLine } from '../count-edit'

class QuickCountLine extends CountLine {
  /** Only focuses the quantity of a new line. Otherwise the count of a second shelf would replace the first one unnoticed. */
  override focusFirst(): void {
    if (this.isNew) super.focusFirst()
  }
}

/** The editor for a stock count without a count plan. */
export default class QuickCount extends CountEdit {
  readonly headerRows = [
    organisation('盘点机构', { clears: warehouseFields }),
    warehouse('盘点仓库'),
    date('盘点日期'),
    handler(),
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
  protected override readonly judged = byStatus

  /** If a line has exactly this code, opens that line, so that the user can continue its count. */
  override async getScanGoods(code: string) {
    const listed = this.tableData.some(line => isNamed(line, code)) && (await this.openListed(code))
    if (!listed) await super.getScanGoods(code)
  }
  /** Opens a line whose barcode only contains the code if the catalogue has no product with exactly this code. */
  protected override async takeFound(item: GoodsLine | undefined, code: string) {
    if ((item && isNamed(item, code)) || !(await this.openListed(code))) await super.takeFound(item, code)
  }
  protected override async takeUnknown(code: string) {
    if (!(await this.openListed(code))) await super.takeUnknown(code)
  }
  protected override lineOf(goods: GoodsLine) {
    return this.tableData.findIndex(line => isSameGoods(line, goods))
  }

  override control(operation: LineOperation) {
    return new QuickCountLine(this, operation)
  }

  /** The value of the counted products, calculated from their recorded cost. */
  protected override readonly worth = stockWorth
  override readonly totalLabels = ['数量', '金额'] as const
}
