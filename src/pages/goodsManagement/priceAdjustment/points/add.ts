import { memberPrices, PriceAdjustment } from '../price-edit'
import { defineComparedPriceField, defineComparedValueField } from '../price-popup'

/** The editor for documents that change a product's member prices, and the points that members pay in addition to each price. */
export default class PointsAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'havePoint'
  readonly editableLineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice'] as const
  readonly popupTitle = '设定积分兑换'
  readonly popupFields = [
    defineComparedPriceField('现会员价1（ {old}）', 'vipPrice'),
    defineComparedValueField('现兑换积分1（ {old}）', 'vipPoint'),
    defineComparedPriceField('现会员价2（{old}）', 'vipPrice2'),
    defineComparedValueField('现兑换积分2（ {old}）', 'vipPoint2'),
    defineComparedPriceField('现会员价3（ {old}）', 'vipPrice3'),
    defineComparedValueField('现兑换积分3（ {old}）', 'vipPoint3'),
  ]
  protected readonly pricesInLineList = memberPrices
  override get initiallyFocusedField() {
    return 'vipPoint' as const
  }
}
