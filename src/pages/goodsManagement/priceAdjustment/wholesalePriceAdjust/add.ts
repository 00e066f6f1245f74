import { levels } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { priced, rate } from '../price-popup'

export default class WholesalePriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveWholesalePrice'
  override readonly capped = levels('wholesalePointVal', 3)
  readonly lineFields = [...levels('wholesalePrice', 3), ...this.capped]
  readonly kept = [...this.lineFields, 'wholesalePrice4', 'wholesalePointVal4', 'purchasePrice'] as const
  readonly popupTitle = '设定批发价'
  readonly popupRows = [
    priced('现批发价1（ ', 'wholesalePrice1'),
    rate('现扣点率1（ ', 'wholesalePointVal1'),
    priced('现批发价2（ ', 'wholesalePrice2'),
    rate('现扣点率2（ ', 'wholesalePointVal2'),
    priced('现批发价3（ ', 'wholesalePrice3'),
    rate('现扣点率3（ ', 'wholesalePointVal3'),
  ]
  protected readonly cardRows = [
    ['现批发价1：', 'wholesalePrice1'],
    ['现批发价2：', 'wholesalePrice2'],
    ['现批发价3：', 'wholesalePrice3'],
  ] as const
}
