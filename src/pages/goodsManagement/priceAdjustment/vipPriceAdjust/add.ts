import { memberPrices, PriceAdjustment } from '../price-edit'
import { priced, rate } from '../price-popup'

export default class VipPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveVipPrice'
  override readonly capped = ['vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const
  readonly lineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', ...this.capped] as const
  readonly kept = [...this.lineFields, 'vipPrice4', 'vipPointVal4', 'pointVal', 'purchasePrice'] as const
  readonly popupTitle = '设定会员价'
  readonly popupRows = [
    priced('现会员价1（ ', 'vipPrice'),
    rate('现扣点率1（ ', 'vipPointVal'),
    priced('现会员价2（', 'vipPrice2'),
    rate('现扣点率2（ ', 'vipPointVal2'),
    priced('现会员价3（ ', 'vipPrice3'),
    rate('现扣点率3（ ', 'vipPointVal3'),
  ]
  protected readonly cardRows = memberPrices
}
