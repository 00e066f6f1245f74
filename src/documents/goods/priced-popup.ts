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

/** The popup of a line with quantity, price and amount. When the user changes one of them, the others are recalculated. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** Whether a missing quantity is calculated from the amount and the price. */
  readonly countFromAmount: boolean = false
  /** The number of decimals of a price or quantity that is calculated from an amount. */
  readonly decimals: number = 4
  /** For each price of the line, the names of its quantity, price and amount fields. */
  protected get costs(): readonly Cost[] {
    return [PAID]
  }
  override readonly agrees: boolean = true

  /**
   * Prepares the loaded values. A loaded quantity or amount of 0 means that nobody has entered one, and becomes the number 0. A typed 0 is
   * the text "0". If the amount is missing, it is calculated from quantity and price.
   */
  constructor(page: Page, operation: LineOperation) {
    super(page, operation)
    const { goodMsg: line } = this
    for (const cost of this.costs) {
      const [count, , amount] = cost
      for (const figure of [count, amount]) if (sameFigure(line[figure], 0)) Object.assign(line, { [figure]: 0 })
      const [many, each, all] = cost.map(figure => toNumber(line[figure]))
      // the catalogue may contain an amount for a new product, but nobody has agreed to pay that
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
    // use the batch's exact cost: in older documents, the price was calculated from an amount that was rounded to cents
    if (counts) line.price = this.page.batches?.cost(held) ?? line.price
    if (changed === 'price' || changed === 'amount') line.ownPrice = null
    for (const cost of this.costs) this.follow(cost, counts ? 'count' : changed)
  }

  /**
   * Recalculates the amount as quantity × price. An amount that the user typed stays until they type a price; until then, the price is
   * calculated from the amount.
   */
  protected follow(cost: Cost, changed: LineField): void {
    const line = this.goodMsg
    const [count, price, amount] = cost
    if (changed === price) this.unsay(amount)
    const isPaid = changed === count && toNumber(line[count]) > 0 && amount in this.said
    if (isPaid) Object.assign(line, { [amount]: this.said[amount] })
    // keeps the amount if only the quantity is missing, which will be calculated from the amount and this price
    const gives = this.countFromAmount && !isSet(line[count]) && toNumber(line[price]) > 0
    if (changed === amount || isPaid) this.spread(cost)
    else if (changed === count || (changed === price && !gives)) Object.assign(line, { [amount]: this.worth(cost) })
  }

  /** The line as it was before this popup opened. Empty for a new line, whose values come from the catalogue. */
  protected get came(): GoodsLine {
    return this.isNew ? {} : this.operation.item
  }
  /** Returns the amount for the line's current quantity and price, rounded to cents. */
  protected worth(cost = this.costs[0]): string {
    return inCents(costOf(this.goodMsg, this.came, cost))
  }

  /** Calculates the price from the amount. If the amount is 0, the price is 0 for any quantity. */
  protected spread(cost: Cost): void {
    const { goodMsg: line, decimals } = this
    const [count, price, amount] = cost
    if (toNumber(line[amount]) === 0) Object.assign(line, { [price]: 0 })
    else if (toNumber(line[count]) > 0 && money(line[amount]) !== this.worth(cost)) {
      Object.assign(line, { [price]: priceFor(line[amount], line[count], decimals) })
    }
  }

  /** Calculates the price from the amount when the user asks for it. */
  override agree(): void {
    this.restore()
    Object.assign(this.goodMsg, agreePrice(this.goodMsg, this.countFromAmount, this.decimals))
    super.agree()
  }

  /**
   * If the price still reads like the loaded one, replaces it with the exact one. For example, 480 pieces for 3,700.00 are loaded with a
   * rounded price of 7.7083.
   */
  protected keepExact(): void {
    const { goodMsg: line, came } = this
    for (const cost of this.costs) {
      const [, price] = cost
      const isKept = toNumber(came[price]) && samePrice(line[price], came[price])
      if (isKept) Object.assign(line, { [price]: exactPrice(came, cost) })
    }
  }

  /** Makes price and amount match. Only a typed amount changes the price; a calculated one doesn't, although it is rounded to cents. */
  override settle(): void {
    this.keepExact()
    const { goodMsg: line, decimals } = this
    const { count, price, amount } = line
    const isWorth = toNumber(count) > 0 && money(amount) === amountOf(count, exactPrice(line))
    Object.assign(line, agreePrice(line, this.countFromAmount, decimals))
    if (toNumber(price) > 0 && (this.blind || isWorth)) {
      // gives all prices the same number of decimals, unless that would round this one
      const told = priceFor(price, 1, decimals)
      line.price = sameFigure(told, price) ? told : price
    }
    if (this.smallUnit) line[this.smallUnit] = agreeSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }
}
