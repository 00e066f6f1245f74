import { StockOutLine } from '../stock-line'

export class RequisitionLine extends StockOutLine {
  override readonly title = '设定领取数量'
}
