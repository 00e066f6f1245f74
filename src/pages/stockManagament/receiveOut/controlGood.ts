import { StockOutPopup } from '../stock-line'

export class RequisitionPopup extends StockOutPopup {
  override readonly title = '设定领取数量'
}
