import { DiscountLines } from '../discount-lines'
import { newSpending, type Reward, spendChecks, spendRows } from '../spend-rows'

const reward: Reward = { label: '折', mark: '', missing: '折扣必须大于0' }

/** Whoever spends so much gets a discount; goods may have rates of their own. */
export default class SpendAndDiscount extends DiscountLines {
  override readonly type = 'PMZ'
  protected override readonly newRules = newSpending()
  protected override readonly alwaysAsks = true
  protected override ruleRows() {
    return [this.rangeRow, ...spendRows(this, reward)]
  }
  protected override ruleChecks() {
    return spendChecks(this, reward)
  }
}
