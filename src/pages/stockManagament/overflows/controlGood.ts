import { StockInPopup } from '../stock-line'

export class StockSurplusPopup extends StockInPopup {
  override correctLineValues() {
    super.correctLineValues()
    // the server adds `stockCount` to the stock
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
