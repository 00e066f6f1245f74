import { PurchaseLine } from '@/documents/editor/purchase-line'
import { amount, price, quantity } from '@/documents/goods/line-popup'

export class StockOutOrderLine extends PurchaseLine {
  readonly title = '设定退货商品'
  override readonly emptyIsNone = false

  fields() {
    const { storeOutOrderUpdatePrice, storeOutOrderUpdateAmount } = this.page.settingForm
    return [
      quantity('stockCount', '库存数量', false),
      quantity('count', '退货数量'),
      price(Boolean(storeOutOrderUpdatePrice), 'price', '退货单价'),
      amount(Boolean(storeOutOrderUpdatePrice && storeOutOrderUpdateAmount)),
    ]
  }
}
