import { memberPrices, PriceAdjustment } from '../price-edit'
import { createComparedPriceField, createComparedValueField } from '../price-popup'

/** The editor for documents that change member prices, and the number of points for which members can get a product. */
export default class PointsAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'havePoint'
  readonly editableLineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice'] as const
  readonly popupTitle = '设定积分兑换'
  readonly popupFields = [
    createComparedPriceField('现会员价1（ ', 'vipPrice'),
    createComparedValueField('现兑换积分1（ ', 'vipPoint'),
    createComparedPriceField('现会员价2（', 'vipPrice2'),
    createComparedValueField('现兑换积分2（ ', 'vipPoint2'),
    createComparedPriceField('现会员价3（ ', 'vipPrice3'),
    createComparedValueField('现兑换积分3（ ', 'vipPoint3'),
  ]
  protected readonly listedPrices = memberPrices
  override get initialField() {
    return 'vipPoint' as const
  }
}
