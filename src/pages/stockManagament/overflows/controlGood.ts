import { StockInLine } from '@/pages/stockManagament/stock-line'

export class OverflowLine extends StockInLine {
  readonly title = '设定报溢数量'
  readonly countLabel = '报溢数量'

  override settle() {
    super.settle()
    // the server books what this field says
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
