import type { LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { calculatedFields, StockInEdit } from '../stock-edit'
import { createStockInRows, stockChecks } from '../stock-rows'
import { OverflowPopup } from './controlGood'

/** The editor for surplus products, which exceed the recorded stock and are added to it. */
export default class Overflow extends StockInEdit {
  override readonly countLabel = '报溢数量'
  override readonly keypadSearch = true
  override readonly quantityWord = '报溢'
  override readonly numericFields = calculatedFields
  readonly headerRows = createStockInRows('报溢')

  readonly nextChecks = stockChecks
  readonly saveChecks: readonly Check[] = [
    ['warehouseId', '请选择仓库'],
    ['orderTime', '请选择日期'],
  ]

  override control(operation: LineOperation) {
    return new OverflowPopup(this, operation)
  }
}
