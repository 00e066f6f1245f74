import { toNumber } from '@/common/number-format'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { smallUnits } from '@/rules/amounts'

export class StockInitLine extends PricedPopup {
  readonly title = '设置库存信息'
  override readonly smallUnit = 'totalCount'
  override readonly needsDate = true

  fields() {
    return [
      quantity('期初库存'),
      quantity('小单位数量', 'totalCount'),
      price('成本价'),
      amount('金额小计', 'amount', { typed: true }),
    ]
  }

  override start() {
    const line = this.goodMsg
    this.startPrice(line.stockCost)
    if (toNumber(line.count) && !toNumber(line.totalCount)) line.totalCount = smallUnits(line.count, line.ratio)
  }

  protected override ownRefusal() {
    return this.mustDate && toNumber(this.goodMsg.count) <= 0 ? '期初库存不能小于等于0' : undefined
  }
}
