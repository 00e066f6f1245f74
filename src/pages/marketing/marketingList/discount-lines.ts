import { formatExact } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { DiscountPopup, formatDiscountedPrice, formatPercent } from './discount-popup'
import { limitFields } from './promotion'
import { RangedPromotion } from './ranged-edit'

/** Base class of the editors for promotions in which each line can have its own discount rates. */
export abstract class LineDiscountEdit extends RangedPromotion {
  override readonly lineFields = ['name', 'discount', 'vipDiscount', ...limitFields] as const

  control(operation: LineOperation) {
    return new DiscountPopup(this, operation)
  }
  override getExtraLineValues({ oldPrice, discount, vipDiscount }: GoodsLine) {
    const getRateValues = (label: string, rate: GoodsLine['discount']) =>
      this.isForProducts
        ? ([`${label}：${formatPercent(rate)}`, formatExact(oldPrice), formatDiscountedPrice(oldPrice, rate)] as const)
        : ([`${label}：`, formatPercent(rate), ''] as const)
    return [getRateValues('普通折扣率', discount), getRateValues('会员折扣率', vipDiscount)]
  }
}
