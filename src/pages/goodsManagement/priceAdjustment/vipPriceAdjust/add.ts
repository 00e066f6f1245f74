import { memberPrices, PriceAdjustment } from '../price-edit'
import { defineComparedPriceField, defineDeductionRateField } from '../price-popup'

export default class VipPriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveVipPrice'
  override readonly cappedRates = ['vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const
  readonly editableLineFields = ['vipPrice', 'vipPrice2', 'vipPrice3', ...this.cappedRates] as const
  readonly fieldsWithOldValue = [
    ...this.editableLineFields,
    'vipPrice4',
    'vipPointVal4',
    'pointVal',
    'purchasePrice',
  ] as const
  readonly popupTitle = '设定会员价'
  readonly popupFields = [
    defineComparedPriceField('现会员价1（ {old}）', 'vipPrice'),
    defineDeductionRateField('现扣点率1（ {old}）', 'vipPointVal'),
    defineComparedPriceField('现会员价2（{old}）', 'vipPrice2'),
    defineDeductionRateField('现扣点率2（ {old}）', 'vipPointVal2'),
    defineComparedPriceField('现会员价3（ {old}）', 'vipPrice3'),
    defineDeductionRateField('现扣点率3（ {old}）', 'vipPointVal3'),
  ]
  protected readonly pricesInLineList = memberPrices
}
