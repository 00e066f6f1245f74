import { getLevelFields } from '../adjustable-fields'
import { PriceAdjustment } from '../price-edit'
import { defineComparedPriceField, defineDeductionRateField } from '../price-popup'

export default class WholesalePriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveWholesalePrice'
  override readonly cappedRates = getLevelFields('wholesalePointVal', 3)
  readonly editableLineFields = [...getLevelFields('wholesalePrice', 3), ...this.cappedRates]
  readonly fieldsWithOldValue = [
    ...this.editableLineFields,
    'wholesalePrice4',
    'wholesalePointVal4',
    'purchasePrice',
  ] as const
  readonly popupTitle = '设定批发价'
  readonly popupFields = [
    defineComparedPriceField('现批发价1（ {old}）', 'wholesalePrice1'),
    defineDeductionRateField('现扣点率1（ {old}）', 'wholesalePointVal1'),
    defineComparedPriceField('现批发价2（ {old}）', 'wholesalePrice2'),
    defineDeductionRateField('现扣点率2（ {old}）', 'wholesalePointVal2'),
    defineComparedPriceField('现批发价3（ {old}）', 'wholesalePrice3'),
    defineDeductionRateField('现扣点率3（ {old}）', 'wholesalePointVal3'),
  ]
  protected readonly pricesInLineList = [
    { caption: '现批发价1：', field: 'wholesalePrice1' },
    { caption: '现批发价2：', field: 'wholesalePrice2' },
    { caption: '现批发价3：', field: 'wholesalePrice3' },
  ] as const
}
