import { StockOutLine } from '@/pages/stockManagament/stock-line'

export class BreakageLine extends StockOutLine {
  readonly title = '设定报损数量'
  readonly countLabel = '报损数量'
  override readonly overBatch = '报损数量不能大于批次库存数量'
}
