import { StockInPopup } from '../stock-line'

export class StockSurplusPopup extends StockInPopup {
  override adjustValues() {
    super.adjustValues()
    // the server adds `stockCount` to the stock
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
