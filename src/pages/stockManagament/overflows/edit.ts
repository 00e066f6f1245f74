import type { LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { StockInEditMixin } from '@/pages/stockManagament/stock-edit'
import { stockChecks, stockInRows } from '@/pages/stockManagament/stock-rows'
import { OverflowLine } from './controlGood'

/** Goods found beyond the books, and taken into stock. */
export class Overflow extends StockInEditMixin {
  readonly voucherType = 'SL_BAO_YI_IN'
  readonly title = '报溢入库单'
  readonly permission = 'overflows'
  override readonly searches = true
  override readonly zeroTitle = '报溢'
  readonly headerRows = stockInRows('报溢')

  readonly nextChecks = stockChecks
  readonly saveChecks: readonly Check[] = [
    ['warehouseId', '请选择仓库'],
    ['orderTime', '请选择日期'],
  ]

  control(operation: LineOperation) {
    return new OverflowLine(this, operation)
  }
}
