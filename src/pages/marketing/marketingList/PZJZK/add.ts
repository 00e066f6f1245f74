import { cleanDecimal, toNumber } from '@/common/number-format'
import { type GoodsLine, READ_ONLY } from '@/common/voucher'
import type { Check } from '@/documents/editor/checks'
import type { BarButton } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { LineDiscountEdit } from '../discount-lines'
import type { PromotionRules } from '../promotion'
import {
  createQuantityLimitRuleRow,
  decimalInput,
  defaultQuantityLimitRule,
  getLinesWithoutUnusedLimits,
} from '../rule-rows'

const hasDiscount = ({ discount, vipDiscount }: PromotionRules | GoodsLine) =>
  toNumber(discount) > 0 || toNumber(vipDiscount) > 0

/**
 * Editor for discounts without a minimum purchase. If the discount is for the whole store, its rates are set in the header. Otherwise, each
 * line has its own rates.
 */
export default class DirectDiscount extends LineDiscountEdit {
  override readonly type = 'PZJZK'
  protected override readonly rulesResetByRangeChange = { discount: 0, vipDiscount: 0 }
  protected override readonly defaultRules = {
    range: 'GOODS' as const,
    rangeText: '商品',
    ...defaultQuantityLimitRule,
    ...this.rulesResetByRangeChange,
  }

  /** Creates the header row for a discount rate. Rates above 100 are reduced to 100. */
  private createRateRow(label: string, key: 'discount' | 'vipDiscount'): HeaderRow {
    return {
      label,
      field: `rules.${key}`,
      ...decimalInput,
      getValue: () => this.rules[key],
      getSuffix: () => '%',
      setValue: (_, text) => {
        const typedRate = cleanDecimal(String(text))
        const rate = toNumber(typedRate) > 100 ? 100 : typedRate
        return this.apply({ header: this.getHeaderWithRules({ [key]: rate }) })
      },
    }
  }
  protected override getPromotionRuleRows(): HeaderRow[] {
    const rows = [this.rangeRow]
    if (!this.needsLines) {
      rows.push(this.createRateRow('普通扣率', 'discount'), this.createRateRow('会员扣率', 'vipDiscount'))
    }
    return [...rows, createQuantityLimitRuleRow(this)]
  }

  protected override getPromotionRuleChecks(): Check[] {
    if (this.needsLines) return []
    return [{ isValid: () => hasDiscount(this.rules), message: '折扣必须大于0', field: 'rules.discount' }]
  }
  protected override findSaveError(line: GoodsLine): string | undefined {
    return hasDiscount(line) ? undefined : '折扣必须大于0'
  }
  protected override getLinesToSend() {
    return getLinesWithoutUnusedLimits(this)
  }

  /** A promotion for the whole store has no lines. Its header has a save button instead of the button that leads to the lines. */
  override getHeaderButtons(): BarButton[] {
    if (this.needsLines) return super.getHeaderButtons()
    return this.state === READ_ONLY ? [this.backButton] : [this.backButton, this.createSaveButton('保存')]
  }
}
