import { type Numeric, toNumber, whole } from '@/common/number-format'
import { type GoodsLine, keyOf } from '@/common/voucher'
import { type LineField, LinePopup, type PopupChoice, type PopupField, quantity } from '@/documents/goods/line-popup'
import { discounted } from '../discounted'
import type { PromotionEditMixin } from './promotion-edit'
import type { RangedPromotion } from './ranged-edit'
import { limitOf } from './rule-rows'

const HIGHEST_RATE = 100

export const percent = (value: unknown): string => `${whole(value)}%`

export const rate = (label: string, key: LineField): PopupField => ({ key, label, show: percent, typed: true })

/** Returns the discounted price to show, or "--" if there is no rate. */
export const priceAt = (price: Numeric, rate: Numeric): string =>
  toNumber(rate) > 0 ? discounted(price, Math.min(toNumber(rate), HIGHEST_RATE)) : '--'

/** Base class of the line popups in promotions, in which the user enters a line's prices, discount rates and limits. */
export abstract class TermsPopup<Page extends PromotionEditMixin> extends LinePopup<Page> {
  override readonly emptyIsNone = false
  /** The fields with percentages, which can't exceed 100. */
  protected abstract readonly rates: readonly LineField[]

  /** Returns further initial values of a new line. Its original price is always set. */
  protected begin(_goods: GoodsLine): Partial<GoodsLine> {
    return {}
  }
  override start(): void {
    const { goodMsg: line } = this
    const { goodsItemId: goodsId, price: oldPrice, sellWay } = line
    // a line can also be a group of products, which has no price
    if (this.isNew && goodsId) Object.assign(line, { goodsId, oldPrice, sellWay: keyOf(sellWay), ...this.begin(line) })
  }

  /** In a read-only promotion, the popup still shows all fields, but none can be edited. */
  override get figures(): PopupField[] {
    return this.onlyReads ? super.figures.map(field => ({ ...field, typed: false })) : super.figures
  }

  protected limits(): PopupField[] {
    return limitOf(this.page)?.limits.map(([key, label]) => quantity(label, key)) ?? []
  }

  protected override leave(): void {
    super.leave()
    this.settle()
  }
  override settle(): void {
    for (const field of this.rates) {
      if (toNumber(this.goodMsg[field]) > HIGHEST_RATE) Object.assign(this.goodMsg, { [field]: HIGHEST_RATE })
    }
  }
}

/** The line popup for the discount rates of ordinary customers and of members. */
export class DiscountPopup extends TermsPopup<RangedPromotion> {
  override readonly title = '设定价格和扣率'
  protected override readonly rates = ['discount', 'vipDiscount'] as const

  protected override begin({ pointVal: oldPoint, directPrice, purchasePrice }: GoodsLine) {
    return { oldPoint, purchasePrice: toNumber(directPrice) ? directPrice : purchasePrice }
  }

  protected fields(): PopupField[] {
    return [rate('普通折扣率', 'discount'), rate('会员折扣率', 'vipDiscount'), ...this.limits()]
  }

  override choices(): PopupChoice[] {
    const { oldPrice, discount, vipDiscount } = this.goodMsg
    if (!this.page.ofGoods) return []
    return [
      { label: '现零售价', text: whole(oldPrice) },
      { label: '折后零售价', text: priceAt(oldPrice, discount) },
      { label: '折后会员价', text: priceAt(oldPrice, vipDiscount) },
    ]
  }
}
