import { cleanDecimal, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { BarButton, Check } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { DiscountLines } from '../discount-lines'
import type { Rules } from '../promotion'
import { limitRow, usualLimit, withinLimits } from '../rule-rows'

const hasRate = ({ discount, vipDiscount }: Rules | GoodsLine) => toNumber(discount) > 0 || toNumber(vipDiscount) > 0

/** Editor for discounts that need no minimum spending. The rates are set in the header for the whole store, otherwise in each line. */
export default class DirectDiscount extends DiscountLines {
  override readonly type = 'PZJZK'
  protected override readonly rangeRules = { discount: 0, vipDiscount: 0 }
  protected override readonly newRules = {
    range: 'GOODS' as const,
    rangeText: '商品',
    ...usualLimit,
    ...this.rangeRules,
  }

  private rateRow(label: string, key: 'discount' | 'vipDiscount'): HeaderRow {
    return {
      label,
      field: `rules.${key}`,
      type: 'num',
      hasNum: true,
      decimals: 2,
      value: () => this.rules[key],
      mark: () => '%',
      write: (_, text) => {
        const rate = cleanDecimal(String(text))
        return this.apply({ header: this.withRules({ [key]: toNumber(rate) > 100 ? 100 : rate }) })
      },
    }
  }
  protected override ruleRows(): HeaderRow[] {
    const rates = [this.rateRow('普通扣率', 'discount'), this.rateRow('会员扣率', 'vipDiscount')]
    return [this.rangeRow, ...(this.needsLines ? [] : rates), limitRow(this)]
  }

  protected override ruleChecks(): Check[] {
    return this.needsLines ? [] : [[() => hasRate(this.rules), '折扣必须大于0', 'rules.discount']]
  }
  protected override refuseSave(line: GoodsLine): string | undefined {
    return hasRate(line) ? undefined : '折扣必须大于0'
  }
  protected override sentLines() {
    return withinLimits(this)
  }

  /** A promotion for the whole store has no lines, so its header has a save button instead of the one that leads to the lines. */
  override headerBar(): BarButton[] {
    if (this.needsLines) return super.headerBar()
    return [this.leaveButton, ...(this.state === '3' ? [] : [this.saveButton('保存')])]
  }
}
