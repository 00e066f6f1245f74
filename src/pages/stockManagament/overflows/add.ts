import type { LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { StockInEdit, workedOut } from '../stock-edit'
import { stockChecks, stockInRows } from '../stock-rows'
import { OverflowLine } from './controlGood'

/** The editor for surplus products, which exceed the recorded stock and are added to it. */
export default class Overflow extends StockInEdit {
  override readonly countLabel = '报溢数量'
  override readonly searches = true
  override readonly zeroTitle = '报溢'
  override readonly numbers = workedOut
  readonly headerRows = stockInRows('报溢')

  readonly nextChecks = stockChecks
  readonly saveChecks: readonly Check[] = [
    ['warehouseId', '请选择仓库'],
    ['orderTime', '请选择日期'],
  ]

  override control(operation: LineOperation) {
    return new OverflowLine(this, operation)
  }
}
