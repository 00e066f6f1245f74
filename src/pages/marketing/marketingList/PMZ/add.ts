import { LineDiscountEdit } from '../discount-lines'
import {
  createCombinationRow,
  createDefaultTierRules,
  createTierChecks,
  createTierRows,
  type TierDiscountTexts,
} from '../spend-rows'

const discountTexts: TierDiscountTexts = { label: '折', unit: '', missingDiscountMessage: '折扣必须大于0' }

/** Editor for promotions such as "15 % off if you spend 100". Lines can have their own discount rates. */
export default class SpendAndDiscount extends LineDiscountEdit {
  override readonly type = 'PMZ'
  protected override readonly defaultRules = createDefaultTierRules()
  protected override readonly shouldAlwaysConfirmRangeChange = true
  protected override getPromotionRuleRows() {
    return [this.rangeRow, createCombinationRow(this), ...createTierRows(this, discountTexts)]
  }
  protected override getPromotionRuleChecks() {
    return createTierChecks(this, discountTexts)
  }
}
