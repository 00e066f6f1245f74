import { formatTwoToFourDecimals, type Numeric } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { ColumnTexts } from '@/documents/editor/goods-entry'
import { DiscountRatePopup, formatDiscountedPrice, formatPercent } from './discount-popup'
import { quantityLimitFields } from './promotion'
import { RangedPromotion } from './ranged-edit'

/** Base class of the editors for promotions in which each line can have its own discount rates. */
export abstract class LineDiscountEdit extends RangedPromotion {
  override readonly editableLineFields = ['name', 'discount', 'vipDiscount', ...quantityLimitFields] as const

  control(operation: LineOperation) {
    return new DiscountRatePopup(this, operation)
  }
  /** Returns two rows: the discount for ordinary customers, and the one for members. */
  override getExtraColumnTexts({ oldPrice, discount, vipDiscount }: GoodsLine) {
    return [
      this.getDiscountTexts('普通折扣率', discount, oldPrice),
      this.getDiscountTexts('会员折扣率', vipDiscount, oldPrice),
    ]
  }
  /** Returns a discount rate. For a product, also returns the price before and after the discount. Groups of products have no price. */
  private getDiscountTexts(label: string, rate: Numeric, oldPrice: Numeric): ColumnTexts {
    if (!this.hasProductLines) return { left: `${label}：`, middle: formatPercent(rate) }
    return {
      left: `${label}：${formatPercent(rate)}`,
      middle: formatTwoToFourDecimals(oldPrice),
      right: formatDiscountedPrice(oldPrice, rate),
    }
  }
}
