import type { Adjusted } from '../adjusted'
import { memberPrices, PriceAdjustment } from '../price-edit'
import { priced, rate } from '../price-popup'

export default class VipPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveVipPrice'
  readonly kept: readonly Adjusted[] = [
    ...(['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPrice4'] as const),
    ...(['pointVal', 'vipPointVal', 'vipPointVal2', 'vipPointVal3', 'vipPointVal4', 'purchasePrice'] as const),
  ]
  readonly popupTitle = '设定会员价'
  readonly popupRows = [
    priced('现会员价1（ ', 'vipPrice'),
    rate('现扣点率1（ ', 'vipPointVal'),
    priced('现会员价2（', 'vipPrice2'),
    rate('现扣点率2（ ', 'vipPointVal2'),
    priced('现会员价3（ ', 'vipPrice3'),
    rate('现扣点率3（ ', 'vipPointVal3'),
  ]
  override readonly capped = ['vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const
  protected readonly cardRows = memberPrices
}
