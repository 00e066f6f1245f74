import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { Batches } from '@/documents/goods/batches'
import { StockOutEdit } from '../stock-edit'
import { createStockOutHeaderRows } from '../stock-rows'
import { RequisitionPopup } from './controlGood'

/** The editor for products that employees take for the company's own use. */
export default class Requisition extends StockOutEdit {
  override readonly countLabel = '领用数量'
  readonly batches = new Batches(this, {
    stockLimit: {
      popupError: '领用数量不能大于批次库存数量',
      saveError: '领用量不能大于批次库存量',
      isOnlyForPerishable: true,
    },
  })
  readonly headerRows = createStockOutHeaderRows('领用')

  readonly saveChecks: readonly Check[] = [
    requireField('merchantId', '请选择领用机构'),
    requireField('warehouseId', '请选择领用仓库'),
    requireField('orderTime', '请选择日期'),
  ]

  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '领用数量不能为0!' : super.validateLine(line)
  }

  protected override findSaveError(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? `商品[${line.name}],领用数量不能小于0` : super.findSaveError(line)
  }

  override control(operation: LineOperation) {
    return new RequisitionPopup(this, operation)
  }
}
