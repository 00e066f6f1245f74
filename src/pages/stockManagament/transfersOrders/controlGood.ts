import { countFormat } from '@/common/number-format'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { smallUnits } from '@/rules/amounts'

export class TransferLine extends PricedPopup {
  readonly title = '设定调拨信息'
  override readonly needsDate = true

  fields() {
    const { count, ratio } = this.goodMsg
    const small = quantity('小单位数量', 'adjustCount', {
      typed: false,
      show: () => countFormat(smallUnits(count, ratio)),
    })
    return [quantity('调拨数量'), small, price('调拨单价', 'price', { typed: false }), amount()]
  }

  override start() {
    this.startPrice(this.goodMsg.stockCost)
  }

  /** Goods change places at their cost: the price never follows the amount. */
  override settle() {}
}
