import { money, toNumber } from '@/common/number-format'
import { agreePrice, agreeSmallUnits, amountOf, fromSmallUnits, isSet, smallUnits } from '@/rules/amounts'
import { type LineField, type LineOwner, LinePopup, type PopupChoice } from './line-popup'

/** The popup of a line that is bought, sold back or moved at a price: quantity, price and amount follow each other. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** The field that holds the quantity in the goods' small unit, where the popup has one. */
  readonly smallUnit: 'adjustCount' | 'totalCount' | undefined = undefined
  /** Whether an amount and a price can give the missing quantity. */
  readonly countFromAmount: boolean = false
  /** So many decimals has a price or a quantity that an amount gives. */
  readonly decimals: number = 4
  override readonly agrees: boolean = true

  protected override recompute(changed: LineField): void {
    const line = this.goodMsg
    if (changed === 'price' || changed === 'amount') line.ownPrice = undefined
    if (this.smallUnit && changed === this.smallUnit) {
      const count = fromSmallUnits(line[this.smallUnit], line.ratio)
      if (count !== undefined) line.count = count
    }
    // a quantity that was emptied counts as none; where none was ever given there is nothing to work out
    if (line.count !== '' && !isSet(line.count)) return
    if (this.smallUnit && changed !== this.smallUnit) line[this.smallUnit] = smallUnits(line.count, line.ratio)
    this.changeAmount(changed)
  }

  /**
   * What the line's quantity costs. The same quantity at the same price leaves a typed amount as it was: its price may be a
   * rounded one.
   */
  protected changeAmount(changed: LineField): void {
    if (changed === 'amount') return
    const { goodMsg: line, held } = this
    const isSame = (['count', 'price'] as const).every(field => toNumber(line[field]) === toNumber(held[field]))
    line.amount = isSame && toNumber(held.amount) ? money(held.amount) : amountOf(line.count, line.price)
  }

  /** What has been typed before a choice belongs together with what that brings. */
  override async choose(choice: PopupChoice): Promise<void> {
    await super.choose(choice)
    this.held = { ...this.goodMsg }
  }

  override settle(): void {
    const line = this.goodMsg
    const { price } = line
    Object.assign(line, agreePrice(line, this.countFromAmount, this.decimals))
    if (this.blind && toNumber(price) > 0) line.price = price
    if (this.smallUnit) line[this.smallUnit] = agreeSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }
}
