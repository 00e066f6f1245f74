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

/** What a goods costs at a rate; nothing is known without one. */
export const priceAt = (price: Numeric, rate: Numeric): string =>
  toNumber(rate) > 0 ? discounted(price, Math.min(toNumber(rate), HIGHEST_RATE)) : '--'

/** The popup in which a line gets its terms. */
export abstract class TermsPopup<Page extends PromotionEditMixin> extends LinePopup<Page> {
  override readonly emptyIsNone = false
  /** Figures that end at a hundred. */
  protected abstract readonly rates: readonly LineField[]

  /** What a goods starts with as a line, besides remembering what it cost. */
  protected begin(_goods: GoodsLine): Partial<GoodsLine> {
    return {}
  }
  override start(): void {
    const { goodMsg: line } = this
    const { goodsItemId: goodsId, price: oldPrice, sellWay } = line
    // lines may also be groups of goods
    if (this.isNew && goodsId) Object.assign(line, { goodsId, oldPrice, sellWay: keyOf(sellWay), ...this.begin(line) })
  }

  /** Who only looks at a promotion reads all that it says of the goods. */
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

/** The popup for a rate of discount, and one for members. */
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
