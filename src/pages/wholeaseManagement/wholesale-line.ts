import { $calculate, rounded } from '@/common/calculate'
import { money, priceFormat, toNumber } from '@/common/number-format'
import { valueKey } from '@/common/values'
import { amount, type LineField, type PopupField, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { sameFigure } from '@/rules/amounts'
import { discountOf, isGiven } from './plan-prices'
import type { WholesaleEdit } from './wholesale-edit'

const percent = (label: string, key: LineField, kind?: PopupField['kind']): PopupField => ({
  key,
  label,
  kind,
  typed: true,
  show: value => money(value),
})

/** What the user may say of the price. */
const priced = ['price', 'discount', 'amount'] as const

/** The popup of a line that a wholesale customer buys, orders or brings back, at his own price. */
export class WholesaleLine<Page extends WholesaleEdit = WholesaleEdit> extends PricedPopup<Page> {
  override readonly emptyIsNone = false
  override readonly agrees = false
  override readonly countFromAmount = true

  get title() {
    return `设定${this.page.zeroTitle}数量`
  }

  /** Whether the point rate counts, which is the user's to set for shared goods. */
  readonly hasPoints: boolean = true
  private get setsPoints() {
    return this.hasPoints && Boolean(this.goodMsg.hasJoint)
  }

  fields(): PopupField[] {
    const { zeroTitle: word } = this.page
    return [
      quantity(`${word}数量`),
      quantity('赠送数量', 'giftCount'),
      ...(this.setsPoints ? [percent('扣点率(%)', 'pointVal')] : []),
      // together with the price it tells the one that it is taken off
      percent('折扣率(%)', 'discount', 'WHOLESALE_PRICE'),
      price(`${word}单价`),
      amount('金额小计', 'amount', { typed: true }),
    ]
  }

  override choices() {
    const { referPrice, pointVal } = this.goodMsg
    const rate = this.hasPoints && !this.setsPoints ? [{ label: '扣点率(%)', text: money(pointVal) }] : []
    return [{ label: '参考价', text: priceFormat(referPrice, 'WHOLESALE_PRICE') }, ...rate, ...super.choices()]
  }

  /** A load may leave out what a line costs. */
  override start() {
    this.goodMsg.amount ??= this.worth()
  }

  /** Whether nobody has said a quantity before the focused figure: what an amount has given follows anew from the next. */
  private get countFollows(): boolean {
    return toNumber(this.saidBefore.count ?? this.operation.item.count) === 0
  }

  /** Of what the user says of the price the last counts: the other figures follow from it, and from how many there are. */
  protected override recompute(changed: LineField) {
    const line = this.goodMsg
    if (changed === 'giftCount' || changed === 'pointVal') return
    // nobody knows of what it would be
    if (changed === 'discount' && toNumber(line.referPrice) === 0) return this.unsay(changed)
    const counts = changed === 'count'
    if (!counts) {
      for (const figure of priced) if (figure !== changed) this.unsay(figure)
      line.pricedFor = undefined
    }
    // who types 0 there gives the goods away
    const isFree = !counts && toNumber(line[changed]) === 0
    const follows = this.countFollows
    if (!isFree && !(counts && follows) && sameFigure(line[changed], this.held[changed])) return
    if (!counts && follows) line.count = 0
    if (counts) {
      this.climb()
      line.pricedFor = undefined
    }
    if (changed === 'discount') this.takeOff()
    this.follow(this.costs[0]!, changed === 'discount' ? 'price' : changed)
    // a typed amount gives the price; or, where only that is known, the quantity
    if (!counts && toNumber(line.count) === 0 && toNumber(line.price) > 0) {
      line.count = rounded($calculate.chu(line.amount, line.price), this.decimals)
    }
    if (!('discount' in this.said) && toNumber(line.referPrice) !== 0) {
      line.discount = discountOf(line.price, line.referPrice)
    }
  }

  /** The price that the discount leaves of what others pay. */
  private takeOff() {
    const { referPrice, discount } = this.goodMsg
    this.goodMsg.price = rounded($calculate.cheng(referPrice, $calculate.chu(discount, 100)), this.decimals)
  }

  /**
   * A ladder's prices and point rates follow the quantity, but for what the user has said himself. A stored line keeps its own
   * as long as the quantity stays on its step of the ladder: what was agreed on for 12 holds for 11, too.
   */
  private climb() {
    const { goodMsg: line, said, page } = this
    const { item } = this.operation
    const step = page.priceForCount(line)
    if (!step.referPrice) return
    const stays = toNumber(item.count) > 0 && page.isHis(item) && valueKey(step) === valueKey(page.priceForCount(item))
    const isFree = isGiven(line)
    for (const figure of Object.keys(step) as LineField[]) {
      if (figure in said || (isFree && figure === 'price')) continue
      Object.assign(line, { [figure]: (stays ? item[figure] : undefined) ?? step[figure] })
    }
    if ('discount' in said) this.takeOff()
  }

  /** Cents are all that an amount has. */
  override settle() {
    const { goodMsg: line, operation } = this
    this.keepExact()
    if (line.amount !== operation.item.amount) line.amount = rounded(line.amount, 2)
  }
}
