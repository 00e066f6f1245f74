import { money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  type AmountFields,
  calculateAmount,
  calculateEditedAmount,
  calculateUnitPrice,
  getExactPrice,
  isEntered,
  isSameNumber,
  isSameRoundedPrice,
  keepOrCalculateBaseUnits,
  LINE_AMOUNT_FIELDS,
  reconcilePriceWithAmount,
  roundPrice,
  roundToCents,
  toBaseUnits,
  toProductUnits,
} from '@/rules/amounts'
import { PRICE_NOT_FROM_BATCH } from '@/rules/batches'
import { type LineField, type LineOwner, LinePopup } from './line-popup'

/** The value of a field into which nobody has entered a number. A zero that the user has typed is the string "0" instead. */
const NOT_ENTERED = 0

/** The popup of a line with quantity, price and amount. When the user changes one of them, the others are recalculated. */
export abstract class PricedPopup<Page extends LineOwner = LineOwner> extends LinePopup<Page> {
  /** Whether a missing quantity is calculated from the amount and the price. */
  readonly shouldCalculateMissingCount: boolean = false
  /** The number of decimals of a price or quantity that is calculated from an amount. */
  readonly decimals: number = 4
  /** The names of the line's quantity, price and amount fields. Some lines have several prices, each with its own amount. */
  protected get quantityPriceAmountFields(): readonly AmountFields[] {
    return [LINE_AMOUNT_FIELDS]
  }
  override readonly hasCalculatePriceButton: boolean = true

  constructor(page: Page, operation: LineOperation) {
    super(page, operation)
    for (const fields of this.quantityPriceAmountFields) this.prepareQuantityAndAmount(fields)
  }

  /** Called when the popup opens. Removes the amount of a new line, and calculates a missing amount of an existing one. */
  private prepareQuantityAndAmount(fields: AmountFields): void {
    const { countField, amountField } = fields
    this.replaceLoadedZero(countField)
    if (this.isAddingLine) {
      // the amount from the catalogue doesn't apply to this document
      Object.assign(this.goodMsg, { [amountField]: undefined })
      return
    }

    this.replaceLoadedZero(amountField)
    const hasCount = toNumber(this.goodMsg[countField]) !== 0
    if (hasCount) this.calculateMissingAmount(fields)
    else this.keepAmountForLaterQuantity(amountField)
  }
  /** Replaces a loaded zero, such as "0.0000", because a text would count as a zero that the user has typed. */
  private replaceLoadedZero(field: LineField): void {
    if (isSameNumber(this.goodMsg[field], 0)) Object.assign(this.goodMsg, { [field]: NOT_ENTERED })
  }
  private calculateMissingAmount(fields: AmountFields): void {
    const hasAmount = toNumber(this.goodMsg[fields.amountField]) !== 0
    const hasPrice = toNumber(this.goodMsg[fields.priceField]) !== 0
    if (!hasAmount && hasPrice) this.setAmountFromPrice(fields)
  }
  /** Treats an amount without a quantity as typed. Once the user enters the quantity, the amount stays, and the price is calculated. */
  private keepAmountForLaterQuantity(amountField: LineField): void {
    const hasAmount = toNumber(this.goodMsg[amountField]) !== 0
    if (hasAmount) this.markFieldAsTyped(amountField)
  }

  /** Recalculates the other fields after the user has changed one of them. */
  protected override recalculateFields(changed: LineField): void {
    const isQuantityChange = changed === 'count' || changed === this.baseUnitField
    if (isQuantityChange) {
      this.convertQuantityToOtherUnit(changed)
      this.restoreExactBatchPrice()
      this.recalculatePricesAndAmounts('count')
      return
    }

    // a typed price replaces that of the batch, and so does a price that is calculated from a typed amount
    if (changed === 'price' || changed === 'amount') this.goodMsg.ownPrice = PRICE_NOT_FROM_BATCH
    this.recalculatePricesAndAmounts(changed)
  }
  /** Calculates the base units from the quantity, or the quantity from the base units. `changed` is the one that the user has typed. */
  private convertQuantityToOtherUnit(changed: LineField): void {
    const { goodMsg: line, baseUnitField } = this
    if (!baseUnitField) return
    if (changed === baseUnitField) line.count = toProductUnits(line[baseUnitField], line.ratio)
    else line[baseUnitField] = toBaseUnits(line.count, line.ratio)
  }
  /** If the price is that of a batch, but was rounded for the old quantity, restores the exact one. Older documents have such prices. */
  private restoreExactBatchPrice(): void {
    // a rounded price can only be recognized together with its quantity, so look at the line before the new quantity was typed
    const exactPrice = this.page.batches?.findBatchPrice(this.lineBeforeInput)
    if (exactPrice !== undefined) this.goodMsg.price = exactPrice
  }

  private recalculatePricesAndAmounts(changed: LineField): void {
    for (const fields of this.quantityPriceAmountFields) this.recalculatePriceOrAmount(fields, changed)
  }
  /** Recalculates the amount (quantity × price) or the price after a change of one of the three fields. */
  protected recalculatePriceOrAmount(fields: AmountFields, changed: LineField): void {
    const { countField, priceField, amountField } = fields
    if (changed === amountField) this.setPriceFromAmount(fields)
    else if (changed === countField) this.recalculateForNewQuantity(fields)
    else if (changed === priceField) this.recalculateForNewPrice(fields)
  }
  /** Recalculates the amount for a new quantity. But if the user has typed the amount, recalculates the price instead. */
  protected recalculateForNewQuantity(fields: AmountFields): void {
    const { countField, amountField } = fields
    const hasCount = toNumber(this.goodMsg[countField]) > 0
    const hasTypedAmount = amountField in this.typedValues
    if (hasCount && hasTypedAmount) {
      // while the quantity was 0, the amount was, too
      Object.assign(this.goodMsg, { [amountField]: this.typedValues[amountField] })
      this.setPriceFromAmount(fields)
    } else {
      this.setAmountFromPrice(fields)
    }
  }
  /** Recalculates the amount, even if the user has typed it: between price and amount, the one that was typed last counts. */
  protected recalculateForNewPrice(fields: AmountFields): void {
    this.unmarkFieldAsTyped(fields.amountField)
    if (!this.willCalculateMissingCount(fields)) this.setAmountFromPrice(fields)
  }
  /** Whether `correctInconsistentValues` will calculate the missing quantity from the amount and the price. */
  private willCalculateMissingCount({ countField, priceField }: AmountFields): boolean {
    const { goodMsg: line } = this
    return this.shouldCalculateMissingCount && !isEntered(line[countField]) && toNumber(line[priceField]) > 0
  }

  /** The line as it was before this popup opened. Empty for a new line, whose values come from the catalogue. */
  protected get originalLine(): GoodsLine {
    return this.isAddingLine ? {} : this.operation.item
  }
  /** Returns the amount for the line's current quantity and price, rounded to cents. */
  protected calculateAmountFromPrice(fields = this.quantityPriceAmountFields[0]): string {
    return roundToCents(calculateEditedAmount(this.goodMsg, this.originalLine, fields))
  }
  private setAmountFromPrice(fields: AmountFields): void {
    Object.assign(this.goodMsg, { [fields.amountField]: this.calculateAmountFromPrice(fields) })
  }

  /** Calculates the price from the amount. An amount of 0 makes the price 0, even without a quantity. */
  protected setPriceFromAmount(fields: AmountFields): void {
    const line = this.goodMsg
    const { countField, priceField, amountField } = fields
    if (toNumber(line[amountField]) === 0) {
      Object.assign(line, { [priceField]: 0 })
      return
    }
    if (toNumber(line[countField]) <= 0) return

    // if the price already matches the amount, it stays, because the calculated one could be less exact
    const isPriceOutdated = money(line[amountField]) !== this.calculateAmountFromPrice(fields)
    if (isPriceOutdated) {
      Object.assign(line, { [priceField]: calculateUnitPrice(line[amountField], line[countField], this.decimals) })
    }
  }

  /** Calculates the price from the displayed amount, even if the user hasn't typed that amount. */
  override calculatePriceFromAmount(): void {
    this.resetEmptyFocusedField()
    Object.assign(this.goodMsg, reconcilePriceWithAmount(this.goodMsg, this.shouldCalculateMissingCount, this.decimals))
    super.calculatePriceFromAmount()
  }

  /**
   * Restores the exact value of each price that hasn't changed since the line was loaded, because loaded prices are rounded. For example,
   * 480 pieces for 3,700.00 are loaded with a price of 7.7083, but the exact price is 3,700 ÷ 480.
   */
  protected restoreUnroundedPrices(): void {
    const { goodMsg: line, originalLine } = this
    for (const fields of this.quantityPriceAmountFields) {
      const { priceField } = fields
      const hadPrice = toNumber(originalLine[priceField]) !== 0
      const isUnchanged = isSameRoundedPrice(line[priceField], originalLine[priceField])
      if (hadPrice && isUnchanged) Object.assign(line, { [priceField]: getExactPrice(originalLine, fields) })
    }
  }

  /** Changes the price so that quantity × price is the amount. If the amount or the quantity is missing, calculates that value instead. */
  override correctInconsistentValues(): void {
    // displayed prices are rounded, so calculate with the exact ones
    this.restoreUnroundedPrices()
    const { goodMsg: line, baseUnitField } = this
    Object.assign(line, this.calculateCorrections())

    // the quantity may have changed, too
    if (baseUnitField) {
      line[baseUnitField] = keepOrCalculateBaseUnits(line[baseUnitField], line.count, line.ratio)
    }
  }
  /** Returns the values to change, usually the price. */
  private calculateCorrections(): Partial<GoodsLine> {
    const { goodMsg: line, decimals } = this
    const corrections = reconcilePriceWithAmount(line, this.shouldCalculateMissingCount, decimals)
    if (this.shouldKeepPrice) corrections.price = addMissingDecimals(line.price, decimals)
    return corrections
  }
  /**
   * Whether the price stays as it is, although quantity × price may differ from the amount. That is so if the user can't see the price, and
   * if the amount was calculated from it: the two then only differ because the amount was rounded to cents.
   */
  private get shouldKeepPrice(): boolean {
    const { count, price, amount } = this.goodMsg
    if (toNumber(price) <= 0) return false
    if (this.isPriceHidden) return true
    return toNumber(count) > 0 && money(amount) === calculateAmount(count, getExactPrice(this.goodMsg))
  }
}

/**
 * Formats a price with the usual number of decimals, such as 1.5 as "1.5000". A price with more decimals stays unchanged, because it would
 * be rounded.
 */
function addMissingDecimals(price: Numeric, decimals: number): Numeric {
  const formatted = roundPrice(price, decimals)
  return isSameNumber(formatted, price) ? formatted : price
}
