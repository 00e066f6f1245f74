import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { createSmallUnitField } from '@/documents/goods/small-units'

export class TransferPopup extends PricedPopup {
  readonly title = '设定调拨信息'
  override readonly hasProductionDate = true

  getNumberFields() {
    return [
      quantity('调拨数量'),
      createSmallUnitField('小单位数量', 'adjustCount', this.goodMsg),
      price('调拨单价', 'price', { typed: false }),
      amount(),
    ]
  }

  override start() {
    this.setInitialPrice(this.goodMsg.stockCost)
  }
}
