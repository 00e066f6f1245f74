import { levels } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { priced, rate } from '../price-popup'

export default class WholesalePriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveWholesalePrice'
  readonly kept = [...levels('wholesalePrice', 4), ...levels('wholesalePointVal', 4), 'purchasePrice'] as const
  readonly popupTitle = '设定批发价'
  readonly popupRows = [
    priced('wholesalePrice1', '现批发价1（ '),
    rate('wholesalePointVal1', '现扣点率1（ '),
    priced('wholesalePrice2', '现批发价2（ '),
    rate('wholesalePointVal2', '现扣点率2（ '),
    priced('wholesalePrice3', '现批发价3（ '),
    rate('wholesalePointVal3', '现扣点率3（ '),
  ]
  override readonly capped = levels('wholesalePointVal', 3)
  protected readonly cardRows = [
    ['现批发价1：', 'wholesalePrice1'],
    ['现批发价2：', 'wholesalePrice2'],
    ['现批发价3：', 'wholesalePrice3'],
  ] as const
}
