import { StockInLine } from '@/pages/stockManagament/stock-line'

export class OtherInLine extends StockInLine {
  readonly title = '设定入库数量'
  readonly countLabel = '入库数量'
}
