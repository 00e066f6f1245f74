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
    priced('vipPrice', '现会员价1（ '),
    rate('vipPointVal', '现扣点率1（ '),
    priced('vipPrice2', '现会员价2（'),
    rate('vipPointVal2', '现扣点率2（ '),
    priced('vipPrice3', '现会员价3（ '),
    rate('vipPointVal3', '现扣点率3（ '),
  ]
  override readonly capped = ['vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const
  protected readonly cardRows = memberPrices
}
