import { toNumber } from '@/common/number-format'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { StockInPopup } from '../stock-line'

export class StockInitPopup extends StockInPopup {
  override readonly title = '设置库存信息'
  override readonly smallUnit = 'totalCount'

  override getNumberFields() {
    return [
      quantity('期初库存'),
      quantity('小单位数量', 'totalCount'),
      price('成本价'),
      amount('金额小计', 'amount', { typed: true }),
    ]
  }

  protected override getOwnError() {
    return this.isDateRequired && toNumber(this.goodMsg.count) <= 0 ? '期初库存不能小于等于0' : undefined
  }
}
