import { $calculate } from '@/common/calculate'
import { money, toNumber } from '@/common/number-format'
import type { LineOperation } from '@/common/voucher'
import {
  agreePrice,
  agreeSmallUnits,
  type Cost,
  costOf,
  fromSmallUnits,
  isMissing,
  isSet,
  sameFigure,
  smallUnits,
} from '@/rules/amounts'
import { type LineField, type LineOwner, LinePopup, type PopupChoice, type PopupField } from './line-popup'

const isFree = (price: unknown) => isSet(price) && toNumber(price) === 0

/** The popup of a line that is bought, sold back or moved at a price: quantity, price and amount follow each other. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** The field that holds the quantity in the goods' small unit, where the popup has one. */
  readonly smallUnit: 'adjustCount' | 'totalCount' | undefined = undefined
  /** Whether an amount and a price can give the missing quantity. */
  readonly countFromAmount: boolean = false
  /** So many decimals has a price or a quantity that an amount gives. */
  readonly decimals: number = 4
  /** Each of the line's prices, and what it makes. */
  protected get costs(): readonly Cost[] {
    return [['count', 'price', 'amount']]
  }
  protected override get linked() {
    return this.costs.flat()
  }
  /** Whether a typed amount shows its price at once, and not only on Enter. */
  protected readonly pricesAtOnce: boolean = false
  override readonly agrees: boolean = true

  /** An amount of 0 that the line comes with says nothing of its price: the number 0 is none. One that is typed is a text. */
  constructor(page: Page, operation: LineOperation) {
    super(page, operation)
    const { goodMsg: line } = this
    for (const [, , amount] of this.costs) if (sameFigure(line[amount], 0)) Object.assign(line, { [amount]: 0 })
  }

  protected override recompute(changed: LineField): void {
    const { goodMsg: line, held } = this
    if (changed === 'price' || changed === 'amount') {
      line.ownPrice = sameFigure(line[changed], held[changed]) ? held.ownPrice : this.page.batches?.typed(line)
    }
    if (this.smallUnit && changed === this.smallUnit) {
      line.count = fromSmallUnits(line[this.smallUnit], line.ratio)
    }
    for (const cost of this.costs) {
      const [, price, amount] = cost
      if (changed === amount) this.changePrice(cost)
      // a price of 0 gives the goods away, whatever was typed for them before
      if (changed === price) Object.assign(line, { [amount]: isFree(line[price]) ? 0 : held[amount] })
    }
    // a quantity that was emptied counts as none; where none was ever given there is nothing more to work out
    if (line.count !== '' && !isSet(line.count)) return
    if (this.smallUnit && changed !== this.smallUnit) line[this.smallUnit] = smallUnits(line.count, line.ratio)
    this.changeAmount(changed)
  }

  /** What was typed before a choice belongs together with what that brings. */
  override async choose(choice: PopupChoice): Promise<void> {
    await super.choose(choice)
    this.held = { ...this.goodMsg }
  }

  /** What the line costs now, in cents. */
  protected worth(cost: Cost): string {
    return costOf(this.goodMsg, this.operation.item, cost).toFixed(2)
  }

  /** An amount that a load has left out is there once it is tapped: what is put back is no 0. */
  override bindFocus(field: PopupField): void {
    const line = this.goodMsg
    const cost = this.costs.find(([, , amount]) => amount === field.key)
    const isLeftOut = cost && field.key !== this.focusKey && isMissing(line[field.key])
    if (isLeftOut) Object.assign(line, { [field.key]: this.worth(cost) })
    super.bindFocus(field)
  }

  /** An amount follows its quantity and its price; no other figure touches it. */
  private changeAmount(changed: LineField): void {
    const { goodMsg: line, held } = this
    const counts = changed === 'count' || changed === this.smallUnit
    // the cents of one quantity make another price of what a batch has cost: the next one begins with that again
    if (counts) line.price = this.page.batches?.cost(held) ?? line.price
    for (const cost of this.costs) {
      const [, price, amount] = cost
      // what only has an amount by now gets its price from that
      const isOpen = counts && toNumber(held[price]) === 0 && toNumber(line[amount]) > 0
      if (isOpen) this.changePrice(cost)
      else if (counts || changed === price) Object.assign(line, { [amount]: this.worth(cost) })
    }
  }

  /** The price that an amount gives. The one from before comes back with what it makes. */
  private changePrice(cost: Cost): void {
    const { goodMsg: line, held, decimals } = this
    const [count, price, amount] = cost
    Object.assign(line, { [price]: held[price] })
    if (!isSet(line[amount])) return
    // free goods are free, however many
    if (toNumber(line[amount]) === 0) Object.assign(line, { [price]: 0 })
    if (toNumber(line[amount]) === 0 || toNumber(line[count]) <= 0 || money(line[amount]) === this.worth(cost)) return
    // a quantity that is typed before Enter may go by the old price, where there is one
    const tells = this.pricesAtOnce || toNumber(line[price]) === 0
    if (tells) Object.assign(line, { [price]: $calculate.chu(line[amount], line[count]).toFixed(decimals) })
  }

  override settle(): void {
    const line = this.goodMsg
    const { price } = line
    Object.assign(line, agreePrice(line, this.countFromAmount, this.decimals))
    if (this.blind && toNumber(price) > 0) line.price = price
    if (this.smallUnit) line[this.smallUnit] = agreeSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }
}
