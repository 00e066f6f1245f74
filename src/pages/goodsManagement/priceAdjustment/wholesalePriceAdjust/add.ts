import { getLevelFields } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { changedPriceRow, rateRow } from '../price-popup'

export default class WholesalePriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveWholesalePrice'
  override readonly cappedRates = getLevelFields('wholesalePointVal', 3)
  readonly lineFields = [...getLevelFields('wholesalePrice', 3), ...this.cappedRates]
  readonly rememberedFields = [...this.lineFields, 'wholesalePrice4', 'wholesalePointVal4', 'purchasePrice'] as const
  readonly popupTitle = '设定批发价'
  readonly popupRows = [
    changedPriceRow('现批发价1（ ', 'wholesalePrice1'),
    rateRow('现扣点率1（ ', 'wholesalePointVal1'),
    changedPriceRow('现批发价2（ ', 'wholesalePrice2'),
    rateRow('现扣点率2（ ', 'wholesalePointVal2'),
    changedPriceRow('现批发价3（ ', 'wholesalePrice3'),
    rateRow('现扣点率3（ ', 'wholesalePointVal3'),
  ]
  protected readonly cardPrices = [
    ['现批发价1：', 'wholesalePrice1'],
    ['现批发价2：', 'wholesalePrice2'],
    ['现批发价3：', 'wholesalePrice3'],
  ] as const
}
