import { memberPrices, PriceAdjustment } from '../price-edit'
import { changedPriceRow, changedValueRow } from '../price-popup'

/** Changes member prices, and the number of points for which members can get a product. */
export default class PointsAdjust extends PriceAdjustment {
  protected override readonly flag = 'havePoint'
  readonly lineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const
  readonly rememberedFields = [...this.lineFields, 'purchasePrice'] as const
  readonly popupTitle = '设定积分兑换'
  readonly popupRows = [
    changedPriceRow('现会员价1（ ', 'vipPrice'),
    changedValueRow('现兑换积分1（ ', 'vipPoint'),
    changedPriceRow('现会员价2（', 'vipPrice2'),
    changedValueRow('现兑换积分2（ ', 'vipPoint2'),
    changedPriceRow('现会员价3（ ', 'vipPrice3'),
    changedValueRow('现兑换积分3（ ', 'vipPoint3'),
  ]
  protected readonly cardPrices = memberPrices
  override get initialField() {
    return 'vipPoint' as const
  }
}
