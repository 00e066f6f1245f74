import { divide, multiply, roundHalfUp } from '@/common/calculate'
import { money, priceFormat, toNumber } from '@/common/number-format'
import { toComparableString } from '@/common/values'
import type { GoodsLine } from '@/common/voucher'
import {
  createAmountField,
  createPriceField,
  createQuantityField,
  type LineField,
  type LineText,
  type NumberField,
} from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { isSameNumber, LINE_AMOUNT_FIELDS } from '@/rules/amounts'
import { calculateDiscountPercentage, isFreeProduct } from './plan-prices'
import type { WholesaleEdit } from './wholesale-edit'

const createPercentField = (label: string, key: LineField, kind?: NumberField['priceKind']): NumberField => ({
  key,
  label,
  priceKind: kind,
  isEditable: true,
  format: value => money(value),
})

/** The fields that determine the price. The one that the user typed last applies. */
const pricingFields = ['price', 'discount', 'amount'] as const
type PricingField = (typeof pricingFields)[number]

export class WholesaleLinePopup<Page extends WholesaleEdit = WholesaleEdit> extends PricedPopup<Page> {
  override readonly canClearToZero = false
  override readonly hasCalculatePriceButton = false
  override readonly shouldCalculateMissingCount = true

  get title() {
    return `设定${this.page.quantityWord}数量`
  }

  /** Whether the popup shows the deduction rate (扣点率). The user can change it only for joint-venture products. */
  readonly hasDeductionRate: boolean = true
  private get canEditDeductionRate() {
    return this.hasDeductionRate && Boolean(this.goodMsg.hasJoint)
  }

  getNumberFields(): NumberField[] {
    // for example, "订货" (order)
    const { quantityWord: word } = this.page
    return [
      createQuantityField(`${word}数量`),
      createQuantityField('赠送数量', 'giftCount'),
      ...(this.canEditDeductionRate ? [createPercentField('扣点率(%)', 'pointVal')] : []),
      // hidden from users who may not see the wholesale price, because they could calculate it from the discount and the price
      createPercentField('折扣率(%)', 'discount', 'WHOLESALE_PRICE'),
      createPriceField(`${word}单价`),
      createAmountField('金额小计', 'amount', { isEditable: true }),
    ]
  }

  override getLineTexts() {
    const { referPrice, pointVal } = this.goodMsg
    const fields: LineText[] = [{ label: '参考价', text: priceFormat(referPrice, 'WHOLESALE_PRICE') }]
    const isDeductionRateReadOnly = this.hasDeductionRate && !this.canEditDeductionRate
    if (isDeductionRateReadOnly) fields.push({ label: '扣点率(%)', text: money(pointVal) })
    return [...fields, ...super.getLineTexts()]
  }

  /** Calculates the amount if there is none yet, for example because the line is new. */
  override setInitialValues() {
    this.goodMsg.amount ??= this.calculateAmountFromPrice()
  }

  /**
   * Whether the line already had an entered quantity when the user tapped the current field. One that the popup has calculated as
   * amount ÷ price doesn't count.
   */
  private get hadEnteredQuantity(): boolean {
    return toNumber(this.earlierTypedValues.count ?? this.operation.item.count) !== 0
  }

  /** Recalculates the other fields. They depend on the quantity, and on what the user typed last: the price, the discount or the amount. */
  protected override recalculateFields(changed: LineField) {
    if (changed === 'count') this.recalculateAfterQuantityChange()
    else if (changed === 'price' || changed === 'amount') this.recalculateAfterPricingChange(changed)
    else if (changed === 'discount') this.recalculateAfterDiscountChange()
    // all other fields, such as the free quantity, don't affect the price
  }

  /** Sets the price for the new quantity, which can be in another tier, and recalculates the amount and the discount. */
  private recalculateAfterQuantityChange() {
    if (!this.isNewQuantity) return

    this.setPricesForQuantityTier()
    this.markAsPricedForCurrentCustomer()
    this.recalculateForNewQuantity(LINE_AMOUNT_FIELDS)
    this.recalculateDiscountUnlessTyped()
  }
  /** Whether the user has changed the quantity. The first one counts as new even if the popup has already calculated the same one. */
  private get isNewQuantity(): boolean {
    return !this.hadEnteredQuantity || !isSameNumber(this.goodMsg.count, this.lineBeforeInput.count)
  }

  private recalculateAfterDiscountChange() {
    const hasReferencePrice = toNumber(this.goodMsg.referPrice) !== 0
    if (hasReferencePrice) this.recalculateAfterPricingChange('discount')
    // there is no price from which the discount could be taken, so ignore it
    else this.unmarkFieldAsTyped('discount')
  }

  /** Recalculates the other fields after the user has typed a price, a discount or an amount. Only the one that was typed last counts. */
  private recalculateAfterPricingChange(changed: PricingField) {
    this.forgetTypedPricingFieldsExcept(changed)
    this.markAsPricedForCurrentCustomer()
    if (!this.hasNewValue(changed)) return

    // remove a quantity that was calculated from the old price and amount
    if (!this.hadEnteredQuantity) this.goodMsg.count = 0

    if (changed === 'amount') {
      this.setPriceFromAmount(LINE_AMOUNT_FIELDS)
    } else {
      if (changed === 'discount') this.goodMsg.price = this.calculateDiscountedPrice(this.goodMsg)
      this.recalculateForNewPrice(LINE_AMOUNT_FIELDS)
    }

    this.setMissingQuantityFromAmount()
    this.recalculateDiscountUnlessTyped()
  }

  /** From now on, the price counts as set for the document's current customer, even if it was set for the one before. */
  private markAsPricedForCurrentCustomer() {
    this.goodMsg.pricedFor = undefined
  }
  /** From now on, this field determines the price, and not what the user has typed in the other fields before. */
  private forgetTypedPricingFieldsExcept(field: PricingField) {
    const otherFields = pricingFields.filter(other => other !== field)
    for (const other of otherFields) this.unmarkFieldAsTyped(other)
  }
  /**
   * Whether the user has typed another value than the field had before. A typed 0 always counts as new: it makes the product free, even if
   * the field already contained 0.
   */
  private hasNewValue(field: PricingField): boolean {
    const value = this.goodMsg[field]
    return toNumber(value) === 0 || !isSameNumber(value, this.lineBeforeInput[field])
  }

  /** If there is a price but no quantity, calculates the quantity from the amount. */
  private setMissingQuantityFromAmount() {
    const line = this.goodMsg
    if (toNumber(line.count) === 0 && toNumber(line.price) > 0) {
      line.count = roundHalfUp(divide(line.amount, line.price), this.decimals)
    }
  }

  private calculateDiscountedPrice({ referPrice, discount }: GoodsLine): number {
    return roundHalfUp(multiply(referPrice, divide(discount, 100)), this.decimals)
  }
  /** Calculates the discount from the price. */
  private recalculateDiscountUnlessTyped() {
    const line = this.goodMsg
    if ('discount' in this.typedValues || toNumber(line.referPrice) === 0) return
    line.discount = calculateDiscountPercentage(line.price, line.referPrice)
  }

  /** Sets the price and the deduction rate for the current quantity, if the price plan has quantity tiers. */
  private setPricesForQuantityTier() {
    const tierPrices = this.findPricesForQuantity()
    if (tierPrices) Object.assign(this.goodMsg, this.combineWithTypedValues(tierPrices))
  }
  /** Returns the prices of a quantity tier, except those that the user has typed. */
  private combineWithTypedValues(tierPrices: GoodsLine): GoodsLine {
    const { goodMsg: line, typedValues } = this
    // free products are free in every tier
    const price = isFreeProduct(line) ? line.price : tierPrices.price
    const newValues: GoodsLine = { ...tierPrices, price, ...typedValues }

    // a typed discount applies to the new tier's price
    if ('discount' in typedValues) newValues.price = this.calculateDiscountedPrice(newValues)
    return newValues
  }

  /**
   * Returns the prices for the current quantity, if the price plan has quantity tiers. The line's own prices stay if the plan has the same
   * ones for the old and the new quantity.
   */
  private findPricesForQuantity(): GoodsLine | undefined {
    const tierPrices = this.page.findTierPrices(this.goodMsg)
    if (!tierPrices) return undefined

    const havePlanPricesChanged = toComparableString(tierPrices) !== toComparableString(this.findEarlierTierPrices())
    if (havePlanPricesChanged) return tierPrices

    // the user may have changed the line's own prices when they entered the line
    const ownPrices = Object.entries(this.operation.item).filter(
      ([field, value]) => field in tierPrices && value != null,
    )
    return { ...tierPrices, ...Object.fromEntries(ownPrices) }
  }
  /** Returns the price plan's prices for the quantity that the line had when the popup opened. Undefined if it had no price from there. */
  private findEarlierTierPrices(): Partial<GoodsLine> | undefined {
    const { page } = this
    const openedLine = this.operation.item
    const isNewLine = toNumber(openedLine.count) <= 0
    const hasPrice = !isNewLine && page.hasPriceForCurrentCustomer(openedLine)
    return hasPrice ? page.findTierPrices(openedLine) : undefined
  }

  /** Replaces a rounded price with its exact value if the user hasn't changed it, and rounds a changed amount to cents. */
  override correctInconsistentValues() {
    const { goodMsg: line, operation } = this
    this.restoreUnroundedPrices()
    if (line.amount !== operation.item.amount) line.amount = roundHalfUp(line.amount, 2)
  }
}
