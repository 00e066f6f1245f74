import { StockInPopup } from '../stock-line'

export class OverflowPopup extends StockInPopup {
  override reconcileAmounts() {
    super.reconcileAmounts()
    // the server adds `stockCount` to the stock
    this.goodMsg.stockCount = this.goodMsg.adjustCount
  }
}
