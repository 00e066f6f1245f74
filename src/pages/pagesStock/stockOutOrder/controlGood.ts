import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { createStockField } from '@/documents/goods/small-units'

export class StockOutOrderPopup extends PurchaseLinePopup {
  readonly title = '设定退货商品'
  override readonly canClearToZero = false

  getNumberFields() {
    const { storeOutOrderUpdatePrice, storeOutOrderUpdateAmount } = this.page.settingForm
    return [
      createStockField('库存数量', 'stockCount', this.goodMsg),
      quantity('退货数量'),
      price('退货单价', 'price', { typed: Boolean(storeOutOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(storeOutOrderUpdatePrice && storeOutOrderUpdateAmount) }),
    ]
  }
}
