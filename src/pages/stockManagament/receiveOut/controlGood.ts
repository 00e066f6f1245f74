import { toNumber } from '@/common/number-format'
import { StockOutLine } from '../stock-line'

export class RequisitionLine extends StockOutLine {
  override readonly title = '设定领取数量'

  override settle() {
    super.settle()
    this.goodMsg.adjustCount = toNumber(this.goodMsg.adjustCount).toFixed(2)
  }
}
