import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import { createStockField } from '@/documents/goods/base-units'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'

export class StockOutOrderPopup extends PurchaseLinePopup {
  readonly title = '设定退货商品'
  override readonly canClearToZero = false

  getNumberFields() {
    const { storeOutOrderUpdatePrice, storeOutOrderUpdateAmount } = this.page.settingForm
    return [
      createStockField('库存数量', 'stockCount', this.goodMsg),
      createQuantityField('退货数量'),
      createPriceField('退货单价', 'price', { isEditable: Boolean(storeOutOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', {
        isEditable: Boolean(storeOutOrderUpdatePrice && storeOutOrderUpdateAmount),
      }),
    ]
  }
}
