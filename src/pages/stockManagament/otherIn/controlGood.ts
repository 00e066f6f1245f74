import { amount, ControlGoodMixin, price, quantity } from '@/mixins/control-good'

export class OtherInLine extends ControlGoodMixin {
  readonly title = '设定入库数量'
  override readonly smallUnit = 'adjustCount'
  override readonly needsDate = true

  fields() {
    return [quantity('count', '入库数量'), quantity('adjustCount', '小单位数量'), price(), amount()]
  }

  override start() {
    this.startPrice(this.goodMsg.stockCost)
  }
}
