import { getLevelFields } from '../adjustable-fields'
import { PriceAdjustment } from '../price-edit'
import {
  createComparedPriceField,
  createDeductionRateField,
  createThresholdField,
  type PriceFieldCreator,
} from '../price-popup'

const createLevelFields = (at: 1 | 2 | 3): PriceFieldCreator[] => [
  createThresholdField(`现阶梯数量${at}（`, `ladderCount${at}`),
  createComparedPriceField(`现阶梯价${at}（`, `ladderPrice${at}`),
  createDeductionRateField(`现扣点率${at}（`, `ladderPoint${at}`),
]

/**
 * The editor for documents that change quantity tiers of products. Each of the three tiers consists of a minimum quantity, a price and a
 * deduction rate.
 */
export default class StairsPriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveLadderPrice'
  override readonly cappedRates = getLevelFields('ladderPoint', 3)
  readonly editableLineFields = [
    ...getLevelFields('ladderCount', 3),
    ...getLevelFields('ladderPrice', 3),
    ...this.cappedRates,
  ]
  readonly fieldsWithOldValue = [
    ...getLevelFields('ladderCount', 3),
    ...getLevelFields('ladderPrice', 5),
    ...getLevelFields('ladderPoint', 5),
    'purchasePrice',
  ] as const
  readonly popupTitle = '设定阶梯价'
  readonly popupFields = [...createLevelFields(1), ...createLevelFields(2), ...createLevelFields(3)]
  protected readonly listedPrices = [
    ['阶梯价1：', 'ladderPrice1'],
    ['阶梯价2：', 'ladderPrice2'],
    ['阶梯价3：', 'ladderPrice3'],
  ] as const
}
