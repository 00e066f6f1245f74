import { toNumber } from '@/common/number-format'
import { StockOutLine } from '@/pages/stockManagament/stock-line'

export class RequisitionLine extends StockOutLine {
  readonly title = '设定领取数量'
  readonly countLabel = '领用数量'
  override readonly overBatch = '领用数量不能大于批次库存数量'

  override settle() {
    super.settle()
    this.goodMsg.adjustCount = toNumber(this.goodMsg.adjustCount).toFixed(2)
  }
}
