import { money, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  agreePrice,
  agreeSmallUnits,
  amountOf,
  type Cost,
  costOf,
  exactPrice,
  fromSmallUnits,
  inCents,
  isSet,
  PAID,
  priceFor,
  sameFigure,
  samePrice,
  smallUnits,
} from '@/rules/amounts'
import { type LineField, type LineOwner, LinePopup } from './line-popup'

/** The popup of a line that is bought, sold back or moved at a price: quantity, price and amount follow each other. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** Whether an amount and a price can give the missing quantity. */
  readonly countFromAmount: boolean = false
  /** So many decimals has a price or a quantity that an amount gives. */
  readonly decimals: number = 4
  /** Each of the line's prices, and what it makes. */
  protected get costs(): readonly Cost[] {
    return [PAID]
  }
  override readonly agrees: boolean = true

  /**
   * A quantity or an amount of 0 that the line comes with says nothing: the number 0 is none. One that is typed is a text. So
   * many at a price cost something, whatever the line comes with.
   */
  constructor(page: Page, operation: LineOperation) {
    super(page, operation)
    const { goodMsg: line } = this
    for (const cost of this.costs) {
      const [count, , amount] = cost
      for (const figure of [count, amount]) if (sameFigure(line[figure], 0)) Object.assign(line, { [figure]: 0 })
      const [many, each, all] = cost.map(figure => toNumber(line[figure]))
      // new goods may come with an amount from the catalogue, which nobody has agreed to pay
      if (this.isNew) Object.assign(line, { [amount]: undefined })
      else if (all && !many) this.say(amount)
      else if (!all && many && each) Object.assign(line, { [amount]: this.worth(cost) })
    }
  }

  protected override recompute(changed: LineField): void {
    const { goodMsg: line, held, smallUnit } = this
    const counts = changed === 'count' || changed === smallUnit
    if (changed === smallUnit) line.count = fromSmallUnits(line[smallUnit], line.ratio)
    else if (counts && smallUnit) line[smallUnit] = smallUnits(line.count, line.ratio)
    // in older documents the cents of one quantity have made another price of what a batch has cost
    if (counts) line.price = this.page.batches?.cost(held) ?? line.price
    if (changed === 'price' || changed === 'amount') line.ownPrice = null
    for (const cost of this.costs) this.follow(cost, counts ? 'count' : changed)
  }

  /** So many cost their price. An amount that was typed is what all of it costs, however many, until a price comes after it. */
  protected follow(cost: Cost, changed: LineField): void {
    const line = this.goodMsg
    const [count, price, amount] = cost
    if (changed === price) this.unsay(amount)
    const isPaid = changed === count && toNumber(line[count]) > 0 && amount in this.said
    if (isPaid) Object.assign(line, { [amount]: this.said[amount] })
    // an amount that only lacks its quantity stays: the price is to give that
    const gives = this.countFromAmount && !isSet(line[count]) && toNumber(line[price]) > 0
    if (changed === amount || isPaid) this.spread(cost)
    else if (changed === count || (changed === price && !gives)) Object.assign(line, { [amount]: this.worth(cost) })
  }

  /** The line as it came. What the catalogue says of new goods is no such line. */
  protected get came(): GoodsLine {
    return this.isNew ? {} : this.operation.item
  }
  /** What the line costs now, in cents. */
  protected worth(cost = this.costs[0]): string {
    return inCents(costOf(this.goodMsg, this.came, cost))
  }

  /** The price that an amount gives: free goods are free, however many. */
  protected spread(cost: Cost): void {
    const { goodMsg: line, decimals } = this
    const [count, price, amount] = cost
    if (toNumber(line[amount]) === 0) Object.assign(line, { [price]: 0 })
    else if (toNumber(line[count]) > 0 && money(line[amount]) !== this.worth(cost)) {
      Object.assign(line, { [price]: priceFor(line[amount], line[count], decimals) })
    }
  }

  /** The user asks what the amount makes of the price. */
  override agree(): void {
    this.restore()
    Object.assign(this.goodMsg, agreePrice(this.goodMsg, this.countFromAmount, this.decimals))
    super.agree()
  }

  /** A price that reads as it came is that one, with all of the decimals that the line told. */
  protected keepExact(): void {
    const { goodMsg: line, came } = this
    for (const cost of this.costs) {
      const [, price] = cost
      const isKept = toNumber(came[price]) && samePrice(line[price], came[price])
      if (isKept) Object.assign(line, { [price]: exactPrice(came, cost) })
    }
  }

  /** A price is what goods cost, whatever the cents of a quantity come to: only an amount that was typed gives another. */
  override settle(): void {
    this.keepExact()
    const { goodMsg: line, decimals } = this
    const { count, price, amount } = line
    const isWorth = toNumber(count) > 0 && money(amount) === amountOf(count, exactPrice(line))
    Object.assign(line, agreePrice(line, this.countFromAmount, decimals))
    if (toNumber(price) > 0 && (this.blind || isWorth)) {
      // all have one form, as far as that says the same
      const told = priceFor(price, 1, decimals)
      line.price = sameFigure(told, price) ? told : price
    }
    if (this.smallUnit) line[this.smallUnit] = agreeSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }
}
