import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { inSmallUnits } from '@/documents/goods/small-units'

export class TransferLine extends PricedPopup {
  readonly title = '设定调拨信息'
  override readonly needsDate = true

  fields() {
    return [
      quantity('调拨数量'),
      inSmallUnits('小单位数量', 'adjustCount', this.goodMsg),
      price('调拨单价', 'price', { typed: false }),
      amount(),
    ]
  }

  override start() {
    this.startPrice(this.goodMsg.stockCost)
  }
}
