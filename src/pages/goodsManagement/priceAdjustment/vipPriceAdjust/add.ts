import { memberPrices, PriceAdjustment } from '../price-edit'
import { changedPriceRow, rateRow } from '../price-popup'

export default class VipPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveVipPrice'
  override readonly cappedRates = ['vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const
  readonly lineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', ...this.cappedRates] as const
  readonly rememberedFields = [...this.lineFields, 'vipPrice4', 'vipPointVal4', 'pointVal', 'purchasePrice'] as const
  readonly popupTitle = '设定会员价'
  readonly popupRows = [
    changedPriceRow('现会员价1（ ', 'vipPrice'),
    rateRow('现扣点率1（ ', 'vipPointVal'),
    changedPriceRow('现会员价2（', 'vipPrice2'),
    rateRow('现扣点率2（ ', 'vipPointVal2'),
    changedPriceRow('现会员价3（ ', 'vipPrice3'),
    rateRow('现扣点率3（ ', 'vipPointVal3'),
  ]
  protected readonly cardPrices = memberPrices
}
