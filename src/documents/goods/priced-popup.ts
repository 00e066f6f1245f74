import { money, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  type AmountFields,
  calculateAmount,
  calculateEditedAmount,
  calculateUnitPrice,
  fromSmallUnits,
  getExactPrice,
  isEntered,
  isSameNumber,
  isSamePrice,
  LINE_AMOUNT_FIELDS,
  reconcilePrice,
  reconcileSmallUnits,
  roundToCents,
  toSmallUnits,
} from '@/rules/amounts'
import { type LineField, type LineOwner, LinePopup } from './line-popup'

/** The popup of a line with quantity, price and amount. When the user changes one of them, the others are recalculated. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** Whether a missing quantity is calculated from the amount and the price. */
  readonly canCalculateCount: boolean = false
  /** The number of decimals of a price or quantity that is calculated from an amount. */
  readonly decimals: number = 4
  /** For each price of the line, the names of its quantity, price and amount fields. */
  protected get costFields(): readonly AmountFields[] {
    return [LINE_AMOUNT_FIELDS]
  }
  override readonly canCalculatePrice: boolean = true

  /**
   * Prepares the loaded values. A loaded quantity or amount of 0 means that nobody has entered one, and becomes the number 0. A typed 0 is
   * the text "0". If the amount is missing, it is calculated from quantity and price. An amount without a quantity counts as typed, so that
   * it stays when the user enters the quantity.
   */
  constructor(page: Page, operation: LineOperation) {
    super(page, operation)
    const { goodMsg: line } = this
    for (const cost of this.costFields) {
      const [count, , amount] = cost
      for (const figure of [count, amount]) if (isSameNumber(line[figure], 0)) Object.assign(line, { [figure]: 0 })
      const [many, each, all] = cost.map(figure => toNumber(line[figure]))
      // the catalogue may contain an amount for a new product, but nobody has agreed to pay that
      if (this.isNew) Object.assign(line, { [amount]: undefined })
      else if (all && !many) this.markAsTyped(amount)
      else if (!all && many && each) Object.assign(line, { [amount]: this.calculateAmount(cost) })
    }
  }

  protected override recompute(changed: LineField): void {
    const { goodMsg: line, lineBeforeInput, smallUnit } = this
    const isQuantityChange = changed === 'count' || changed === smallUnit
    if (changed === smallUnit) line.count = fromSmallUnits(line[smallUnit], line.ratio)
    else if (isQuantityChange && smallUnit) line[smallUnit] = toSmallUnits(line.count, line.ratio)
    // use the batch's exact cost: in older documents, the price was calculated from an amount that was rounded to cents
    if (isQuantityChange) line.price = this.page.batches?.cost(lineBeforeInput) ?? line.price
    if (changed === 'price' || changed === 'amount') line.ownPrice = null
    for (const cost of this.costFields) this.recalculateCost(cost, isQuantityChange ? 'count' : changed)
  }

  /**
   * Recalculates the amount as quantity × price. An amount that the user typed stays until they type a price; until then, the price is
   * calculated from the amount.
   */
  protected recalculateCost(cost: AmountFields, changed: LineField): void {
    const line = this.goodMsg
    const [count, price, amount] = cost
    if (changed === price) this.forgetTypedValue(amount)
    const hasTypedAmount = changed === count && toNumber(line[count]) > 0 && amount in this.typedValues
    if (hasTypedAmount) Object.assign(line, { [amount]: this.typedValues[amount] })
    // keeps the amount if only the quantity is missing, which will be calculated from the amount and this price
    const willCalculateCount = this.canCalculateCount && !isEntered(line[count]) && toNumber(line[price]) > 0
    if (changed === amount || hasTypedAmount) this.setPriceFromAmount(cost)
    else if (changed === count || (changed === price && !willCalculateCount))
      Object.assign(line, { [amount]: this.calculateAmount(cost) })
  }

  /** The line as it was before this popup opened. Empty for a new line, whose values come from the catalogue. */
  protected get originalLine(): GoodsLine {
    return this.isNew ? {} : this.operation.item
  }
  /** Returns the amount for the line's current quantity and price, rounded to cents. */
  protected calculateAmount(cost = this.costFields[0]): string {
    return roundToCents(calculateEditedAmount(this.goodMsg, this.originalLine, cost))
  }

  /** Calculates the price from the amount. If the amount is 0, the price is 0 for any quantity. */
  protected setPriceFromAmount(cost: AmountFields): void {
    const { goodMsg: line, decimals } = this
    const [count, price, amount] = cost
    if (toNumber(line[amount]) === 0) Object.assign(line, { [price]: 0 })
    else if (toNumber(line[count]) > 0 && money(line[amount]) !== this.calculateAmount(cost)) {
      Object.assign(line, { [price]: calculateUnitPrice(line[amount], line[count], decimals) })
    }
  }

  /** Calculates the price from the amount when the user asks for it. */
  override calculatePrice(): void {
    this.restoreIfEmpty()
    Object.assign(this.goodMsg, reconcilePrice(this.goodMsg, this.canCalculateCount, this.decimals))
    super.calculatePrice()
  }

  /**
   * If the price still reads like the loaded one, replaces it with the exact one. For example, 480 pieces for 3,700.00 are loaded with a
   * rounded price of 7.7083.
   */
  protected restoreExactPrices(): void {
    const { goodMsg: line, originalLine } = this
    for (const cost of this.costFields) {
      const [, price] = cost
      const isKept = toNumber(originalLine[price]) && isSamePrice(line[price], originalLine[price])
      if (isKept) Object.assign(line, { [price]: getExactPrice(originalLine, cost) })
    }
  }

  /** Makes price and amount match. Only a typed amount changes the price; a calculated one doesn't, although it is rounded to cents. */
  override reconcileAmounts(): void {
    this.restoreExactPrices()
    const { goodMsg: line, decimals } = this
    const { count, price, amount } = line
    const isCalculatedAmount = toNumber(count) > 0 && money(amount) === calculateAmount(count, getExactPrice(line))
    Object.assign(line, reconcilePrice(line, this.canCalculateCount, decimals))
    if (toNumber(price) > 0 && (this.isPriceHidden || isCalculatedAmount)) {
      // gives all prices the same number of decimals, unless that would round this one
      const told = calculateUnitPrice(price, 1, decimals)
      line.price = isSameNumber(told, price) ? told : price
    }
    if (this.smallUnit) line[this.smallUnit] = reconcileSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }
}
