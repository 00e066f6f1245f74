import { levels } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { levelFrom, type PriceRow, priced, rate } from '../price-popup'

const level = (at: 1 | 2 | 3): PriceRow[] => [
  levelFrom(`现阶梯数量${at}（`, `ladderCount${at}`),
  priced(`现阶梯价${at}（`, `ladderPrice${at}`),
  rate(`现扣点率${at}（`, `ladderPoint${at}`),
]

/** Changes quantity-based prices: each level applies from a certain quantity on. */
export default class StairsPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveLadderPrice'
  override readonly capped = levels('ladderPoint', 3)
  readonly lineFields = [...levels('ladderCount', 3), ...levels('ladderPrice', 3), ...this.capped]
  readonly kept = [
    ...levels('ladderCount', 3),
    ...levels('ladderPrice', 5),
    ...levels('ladderPoint', 5),
    'purchasePrice',
  ] as const
  readonly popupTitle = '设定阶梯价'
  readonly popupRows = [...level(1), ...level(2), ...level(3)]
  protected readonly cardRows = [
    ['阶梯价1：', 'ladderPrice1'],
    ['阶梯价2：', 'ladderPrice2'],
    ['阶梯价3：', 'ladderPrice3'],
  ] as const
}
