import { countFormat } from '@/common/number-format'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { ifKnown } from '@/rules/amounts'
import { AgreedLine } from '../agreed-line'
import type StockOutOrder from './add'

export class StockOutOrderLine extends AgreedLine<StockOutOrder> {
  readonly agreedCount = 'saleCount'
  readonly title = '设定退货商品'
  override readonly emptyIsNone = false

  fields() {
    const { storeOutOrderUpdatePrice, storeOutOrderUpdateAmount } = this.page.settingForm
    return [
      quantity('库存数量', 'stockCount', { typed: false, show: count => ifKnown(count, countFormat) }),
      quantity('退货数量'),
      price('退货单价', 'price', { typed: Boolean(storeOutOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(storeOutOrderUpdatePrice && storeOutOrderUpdateAmount) }),
    ]
  }
}
