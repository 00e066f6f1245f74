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
  override getExtraColumnTexts({ oldPrice, discount, vipDiscount }: GoodsLine) {
    const createDiscountRateRow = (label: string, rate: Numeric): ColumnTexts => {
      // only products have a price, not groups of products
      if (!this.hasProductLines) return { left: `${label}：`, middle: formatPercent(rate) }
      return {
        left: `${label}：${formatPercent(rate)}`,
        middle: formatTwoToFourDecimals(oldPrice),
        right: formatDiscountedPrice(oldPrice, rate),
      }
    }
    return [createDiscountRateRow('普通折扣率', discount), createDiscountRateRow('会员折扣率', vipDiscount)]
  }
}
