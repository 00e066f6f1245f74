import { StockInPopup } from '../stock-line'

export class StockSurplusPopup extends StockInPopup {
  override correctInconsistentValues() {
    super.correctInconsistentValues()
    // the server adds `stockCount` to the stock
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
