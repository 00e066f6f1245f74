import type { LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { StockInEdit, stockNumericFields } from '../stock-edit'
import { createStockInHeaderRows, stockHeaderChecks } from '../stock-rows'
import { StockSurplusPopup } from './controlGood'

/** The editor for surplus products, which exceed the recorded stock and are added to it. */
export default class StockSurplus extends StockInEdit {
  override readonly countLabel = '报溢数量'
  override readonly hasKeypadSearch = true
  override readonly quantityWord = '报溢'
  override readonly numericFields = stockNumericFields
  readonly headerRows = createStockInHeaderRows('报溢')

  readonly headerChecks = stockHeaderChecks
  readonly saveChecks: readonly Check[] = [
    requireField('warehouseId', '请选择仓库'),
    requireField('orderTime', '请选择日期'),
  ]

  override control(operation: LineOperation) {
    return new StockSurplusPopup(this, operation)
  }
}
