import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey } from '@/common/voucher'
import {
  createQuantityField,
  type LineField,
  LinePopup,
  type LineText,
  type NumberField,
} from '@/documents/goods/line-popup'
import { getDiscountedPrice } from '../discounted'
import type { PromotionEditMixin } from './promotion-edit'
import type { RangedPromotion } from './ranged-edit'
import { findQuantityLimitRule } from './rule-rows'

const HIGHEST_RATE = 100

export const formatPercent = (value: unknown): string => `${formatTwoToFourDecimals(value)}%`

export const createPercentField = (label: string, key: LineField): NumberField => ({
  key,
  label,
  format: formatPercent,
  isEditable: true,
})

/** Formats the price after a discount. Returns "--" if no discount rate has been entered. */
export function formatDiscountedPrice(price: Numeric, rate: Numeric): string {
  if (toNumber(rate) <= 0) return '--'
  return getDiscountedPrice(price, Math.min(toNumber(rate), HIGHEST_RATE))
}

/** Base class of the line popups in promotions. The user enters the line's prices, discount rates and quantity limits there. */
export abstract class PromotionLinePopup<Page extends PromotionEditMixin> extends LinePopup<Page> {
  override readonly canClearToZero = false
  /** The percentage fields. Values above 100 are reduced to 100. */
  protected abstract readonly percentFields: readonly LineField[]

  /**
   * Returns additional initial values for a new line. Values that all promotions need, such as the original price, are already set by
   * `setInitialValues`.
   */
  protected getInitialPromotionValues(_goods: GoodsLine): Partial<GoodsLine> {
    return {}
  }
  /** Sets the initial values of a new line for a product. */
  override setInitialValues(): void {
    const line = this.goodMsg
    // a line can also be a group of products, such as a brand, which has no price
    const { goodsItemId: productId } = line
    if (!this.isAddingLine || !productId) return

    Object.assign(line, {
      goodsId: productId,
      oldPrice: line.price,
      // a product contains a key with its text, such as { key: 'NORMAL', text: '购销' }, a line only the key
      sellWay: getEnumKey(line.sellWay),
      ...this.getInitialPromotionValues(line),
    })
  }

  /** In a read-only promotion, the popup still shows all fields, but none can be edited. */
  override get visibleFields(): NumberField[] {
    const fields = super.visibleFields
    return this.isReadOnly ? fields.map(field => ({ ...field, isEditable: false })) : fields
  }

  protected getQuantityLimitFields(): NumberField[] {
    const rule = findQuantityLimitRule(this.page)
    if (!rule) return []
    return rule.limits.map(({ field, label }) => createQuantityField(label, field))
  }

  protected override commitFieldBeforeFocusChange(): void {
    super.commitFieldBeforeFocusChange()
    this.correctInconsistentValues()
  }
  override correctInconsistentValues(): void {
    for (const field of this.percentFields) {
      if (toNumber(this.goodMsg[field]) > HIGHEST_RATE) Object.assign(this.goodMsg, { [field]: HIGHEST_RATE })
    }
  }
}

/** The line popup for the discount rates of ordinary customers and of members. */
export class DiscountRatePopup extends PromotionLinePopup<RangedPromotion> {
  override readonly title = '设定价格和扣率'
  protected override readonly percentFields = ['discount', 'vipDiscount'] as const

  protected override getInitialPromotionValues({ pointVal: oldPoint, directPrice, purchasePrice }: GoodsLine) {
    return { oldPoint, purchasePrice: toNumber(directPrice) ? directPrice : purchasePrice }
  }

  protected getNumberFields(): NumberField[] {
    return [
      createPercentField('普通折扣率', 'discount'),
      createPercentField('会员折扣率', 'vipDiscount'),
      ...this.getQuantityLimitFields(),
    ]
  }

  /** Returns the product's price before and after the discounts. Groups of products have no price. */
  override getLineTexts(): LineText[] {
    if (!this.page.hasProductLines) return []
    const { oldPrice, discount, vipDiscount } = this.goodMsg
    return [
      { label: '现零售价', text: formatTwoToFourDecimals(oldPrice) },
      { label: '折后零售价', text: formatDiscountedPrice(oldPrice, discount) },
      { label: '折后会员价', text: formatDiscountedPrice(oldPrice, vipDiscount) },
    ]
  }
}
