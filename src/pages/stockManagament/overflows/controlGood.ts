import { StockInLine } from '../stock-line'

export class OverflowLine extends StockInLine {
  override settle() {
    super.settle()
    // the server adds `stockCount` to the stock
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
