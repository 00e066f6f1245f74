import { formatTwoToFourDecimals } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { DiscountRatePopup, formatDiscountedPrice, formatPercent } from './discount-popup'
import { limitFields } from './promotion'
import { RangedPromotion } from './ranged-edit'

/** Base class of the editors for promotions in which each line can have its own discount rates. */
export abstract class LineDiscountEdit extends RangedPromotion {
  override readonly editableLineFields = ['name', 'discount', 'vipDiscount', ...limitFields] as const

  control(operation: LineOperation) {
    return new DiscountRatePopup(this, operation)
  }
  override getExtraValueRows({ oldPrice, discount, vipDiscount }: GoodsLine) {
    const getRateValues = (label: string, rate: GoodsLine['discount']) =>
      this.isForProducts
        ? ([
            `${label}：${formatPercent(rate)}`,
            formatTwoToFourDecimals(oldPrice),
            formatDiscountedPrice(oldPrice, rate),
          ] as const)
        : ([`${label}：`, formatPercent(rate), ''] as const)
    return [getRateValues('普通折扣率', discount), getRateValues('会员折扣率', vipDiscount)]
  }
}
