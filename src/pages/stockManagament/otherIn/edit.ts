import type { LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { StockInEditMixin } from '@/pages/stockManagament/stock-edit'
import { stockInRows } from '@/pages/stockManagament/stock-rows'
import { OtherInLine } from './controlGood'

/** Goods taken into a warehouse for any reason but a purchase. */
export class OtherIn extends StockInEditMixin {
  readonly voucherType = 'SL_OTHER_IN'
  readonly title = '其他入库单'
  readonly permission = 'otherIn'
  override readonly zeroTitle = '入库'
  readonly headerRows = stockInRows('入库', 'moving')

  readonly saveChecks: readonly Check[] = [
    ['merchantId', '请选择入库机构'],
    ['warehouseId', '请选择入库仓库'],
    ['orderTime', '请选择日期'],
  ]
  readonly nextChecks: readonly Check[] = [...this.saveChecks, ['purchaseId', '请选择经手人']]

  protected override lookupScope() {
    const { merchantId, warehouseId } = this.form
    return { 'page.size': 10, merchantId, warehouseId }
  }

  control(operation: LineOperation) {
    return new OtherInLine(this, operation)
  }
}
