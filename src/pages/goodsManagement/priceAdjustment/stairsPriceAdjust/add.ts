import { getLevelFields } from '../adjustable-fields'
import { PriceAdjustment } from '../price-edit'
import {
  defineComparedPriceField,
  defineDeductionRateField,
  defineTierThresholdField,
  type PriceFieldDefinition,
} from '../price-popup'

const defineTierFields = (tier: 1 | 2 | 3): PriceFieldDefinition[] => [
  defineTierThresholdField(`现阶梯数量${tier}（{old}）`, `ladderCount${tier}`),
  defineComparedPriceField(`现阶梯价${tier}（{old}）`, `ladderPrice${tier}`),
  defineDeductionRateField(`现扣点率${tier}（{old}）`, `ladderPoint${tier}`),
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
  readonly popupFields = [...defineTierFields(1), ...defineTierFields(2), ...defineTierFields(3)]
  protected readonly pricesInLineList = [
    { caption: '阶梯价1：', field: 'ladderPrice1' },
    { caption: '阶梯价2：', field: 'ladderPrice2' },
    { caption: '阶梯价3：', field: 'ladderPrice3' },
  ] as const
}
