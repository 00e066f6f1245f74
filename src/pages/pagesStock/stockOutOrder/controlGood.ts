import { countFormat } from '@/common/number-format'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { stockInUnits } from '@/rules/amounts'

export class StockOutOrderLine extends PurchaseLine {
  readonly title = '设定退货商品'
  override readonly emptyIsNone = false

  fields() {
    const { storeOutOrderUpdatePrice, storeOutOrderUpdateAmount } = this.page.settingForm
    const inStock = (count: unknown) => stockInUnits(count, this.goodMsg.ratio, countFormat)
    return [
      quantity('库存数量', 'stockCount', { typed: false, show: inStock }),
      quantity('退货数量'),
      price('退货单价', 'price', { typed: Boolean(storeOutOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(storeOutOrderUpdatePrice && storeOutOrderUpdateAmount) }),
    ]
  }
}
