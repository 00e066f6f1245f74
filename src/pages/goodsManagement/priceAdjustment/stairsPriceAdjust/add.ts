import { getLevelFields } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { changedPriceRow, type PriceRow, rateRow, thresholdRow } from '../price-popup'

const level = (at: 1 | 2 | 3): PriceRow[] => [
  thresholdRow(`现阶梯数量${at}（`, `ladderCount${at}`),
  changedPriceRow(`现阶梯价${at}（`, `ladderPrice${at}`),
  rateRow(`现扣点率${at}（`, `ladderPoint${at}`),
]

/** Changes prices that depend on the quantity. Each of the three levels consists of a minimum quantity, a price and a deduction rate. */
export default class StairsPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveLadderPrice'
  override readonly cappedRates = getLevelFields('ladderPoint', 3)
  readonly lineFields = [...getLevelFields('ladderCount', 3), ...getLevelFields('ladderPrice', 3), ...this.cappedRates]
  readonly rememberedFields = [
    ...getLevelFields('ladderCount', 3),
    ...getLevelFields('ladderPrice', 5),
    ...getLevelFields('ladderPoint', 5),
    'purchasePrice',
  ] as const
  readonly popupTitle = '设定阶梯价'
  readonly popupRows = [...level(1), ...level(2), ...level(3)]
  protected readonly cardPrices = [
    ['阶梯价1：', 'ladderPrice1'],
    ['阶梯价2：', 'ladderPrice2'],
    ['阶梯价3：', 'ladderPrice3'],
  ] as const
}
