import { whole } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { DiscountPopup, percent, priceAt } from './discount-popup'
import { limits } from './promotion'
import { RangedPromotion } from './ranged-edit'

/** Base class of the editors for promotions in which each line has its own discount rates. */
export abstract class DiscountLines extends RangedPromotion {
  override readonly lineFields = ['name', 'discount', 'vipDiscount', ...limits] as const

  control(operation: LineOperation) {
    return new DiscountPopup(this, operation)
  }
  override moreFigures({ oldPrice, discount, vipDiscount }: GoodsLine) {
    const row = (label: string, rate: GoodsLine['discount']) =>
      this.ofGoods
        ? ([`${label}：${percent(rate)}`, whole(oldPrice), priceAt(oldPrice, rate)] as const)
        : ([`${label}：`, percent(rate), ''] as const)
    return [row('普通折扣率', discount), row('会员折扣率', vipDiscount)]
  }
}
