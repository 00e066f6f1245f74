import { DiscountLines } from '../discount-lines'
import { newSpending, type Reward, spendChecks, spendRows } from '../spend-rows'

const reward: Reward = { label: '折', mark: '', missing: '折扣必须大于0' }

/** Editor for promotions such as "15 % off if you spend 100". Lines can have their own discount rates. */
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
