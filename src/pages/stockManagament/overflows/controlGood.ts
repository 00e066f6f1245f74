import { StockInLine } from '../stock-line'

export class OverflowLine extends StockInLine {
  override settle() {
    super.settle()
    // the server books what this field says
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
