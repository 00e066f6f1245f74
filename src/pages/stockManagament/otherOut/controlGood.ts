import { StockOutLine } from '@/pages/stockManagament/stock-line'

export class OtherOutLine extends StockOutLine {
  readonly title = '设定出库数量'
  readonly countLabel = '出库数量'
  override readonly overBatch = '出库数量不能大于批次库存数量'
}
