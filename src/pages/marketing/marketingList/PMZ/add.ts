import { LineDiscountEdit } from '../discount-lines'
import { createSpendingRules, createTierChecks, createTierRows, type Reward } from '../spend-rows'

const reward: Reward = { label: '折', unit: '', missingMessage: '折扣必须大于0' }

/** Editor for promotions such as "15 % off if you spend 100". Lines can have their own discount rates. */
export default class SpendAndDiscount extends LineDiscountEdit {
  override readonly type = 'PMZ'
  protected override readonly defaultRules = createSpendingRules()
  protected override readonly shouldAlwaysAsk = true
  protected override getRuleRows() {
    return [this.rangeRow, ...createTierRows(this, reward)]
  }
  protected override getRuleChecks() {
    return createTierChecks(this, reward)
  }
}
