import { countFormat, formatTwoToFourDecimals, formatWithPriceDecimals, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { BarButton } from '@/documents/editor/document-edit'
import { createQuantityField } from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { ensurePrinterConnected } from '@/printing/printer-link'
import { sum } from '@/rules/amounts'
import { TagDocumentEdit, TagPopup } from '../tag-edit'
import PrintPage from './PrintPage.vue'

class TagLinePopup extends TagPopup {
  override setInitialValues(): void {
    const { goodMsg: line } = this
    // a line can't be saved without a price tag, so start with 1 instead of 0. The product data can also contain the 0 as "0.0000"
    if (toNumber(line.count) === 0) line.count = 1
    line.barCount ||= 0
  }
  getNumberFields() {
    return [createQuantityField('价签打印数量'), createQuantityField('条码打印数量', 'barCount')]
  }
  override getLineTexts() {
    const { price, vipPrice, purchaseCount } = this.goodMsg
    const fields = [
      { label: '零售价', text: `${formatWithPriceDecimals(price)}元` },
      { label: '会员价', text: `${formatWithPriceDecimals(vipPrice)}元` },
    ]
    if (toNumber(purchaseCount)) fields.push({ label: '订货数量', text: countFormat(purchaseCount) })
    return fields
  }
}

/** The editor for a list of products whose price tags and barcodes are printed on labels. */
export default class TabEntry extends TagDocumentEdit {
  override readonly linesButtonLabel = '下一步： 录入单据明细'
  override readonly titleList = ['商品信息', '价签数量', '条码数量'] as const
  override readonly searchForm = {}
  override readonly canPrint = true
  override getProductPickerFilters() {
    return { selfGoods: 1, showType: 1, int: 0, isAudit: true, orgId: this.form.merchantId }
  }

  control(operation: LineOperation) {
    return new TagLinePopup(this, operation)
  }
  protected override findSaveError({ name, count }: GoodsLine) {
    return toNumber(count) <= 0 ? `商品[${name}],调整数量不能为0` : undefined
  }

  override getColumnTexts({ price, count, barCount }: GoodsLine) {
    return { left: formatTwoToFourDecimals(price), middle: countFormat(count), right: countFormat(barCount) }
  }
  override get totals() {
    return [
      { label: '价签数量', text: countFormat(this.totalCount) },
      { label: '条码数量', text: countFormat(sum(this.tableData, line => toNumber(line.barCount))) },
    ]
  }

  override getFooterButtons(): BarButton[] {
    return [this.backButton, { text: '打印', run: () => this.toPrint() }, ...this.getActionButtons()]
  }

  /** Lets the user choose a label layout, and prints one label for each line. */
  async toPrint(): Promise<void> {
    if (this.tableData.length === 0) {
      toast(this.noLinesMessage)
      return
    }
    if (await ensurePrinterConnected()) await openDialog(PrintPage, { lines: this.tableData })
  }
}
