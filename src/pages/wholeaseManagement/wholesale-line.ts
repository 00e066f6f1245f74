import { $calculate, roundHalfUp } from '@/common/calculate'
import { money, priceFormat, toNumber } from '@/common/number-format'
import { toComparableString } from '@/common/values'
import type { GoodsLine } from '@/common/voucher'
import {
  type ChoiceField,
  createAmountField,
  createPriceField,
  createQuantityField,
  type LineField,
  type NumberField,
} from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { isSameNumber } from '@/rules/amounts'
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

  override getChoiceFields() {
    const { referPrice, pointVal } = this.goodMsg
    const fields: ChoiceField[] = [{ label: '参考价', text: priceFormat(referPrice, 'WHOLESALE_PRICE') }]
    const isDeductionRateReadOnly = this.hasDeductionRate && !this.canEditDeductionRate
    if (isDeductionRateReadOnly) fields.push({ label: '扣点率(%)', text: money(pointVal) })
    return [...fields, ...super.getChoiceFields()]
  }

  /** Calculates the amount if there is none yet, for example because the line is new. */
  override setInitialValues() {
    this.goodMsg.amount ??= this.calculateAmount()
  }

  /**
   * Whether the line had no quantity when the user tapped the current field. If so, typing a price, discount or amount also sets the
   * quantity to amount ÷ price.
   */
  private get wasQuantityMissingBeforeInput(): boolean {
    return toNumber(this.earlierTypedValues.count ?? this.operation.item.count) === 0
  }

  /** Recalculates the other fields. They depend on the quantity, and on what the user typed last: the price, the discount or the amount. */
  protected override recalculateFields(changed: LineField) {
    if (changed === 'count') this.recalculateAfterQuantityChange()
    else if (changed === 'price' || changed === 'discount' || changed === 'amount') {
      this.recalculateAfterPricingChange(changed)
    }
  }

  private recalculateAfterQuantityChange() {
    const line = this.goodMsg
    const isUnchanged = isSameNumber(line.count, this.lineBeforeInput.count)
    if (isUnchanged && !this.wasQuantityMissingBeforeInput) return

    this.setPricesForQuantityTier()
    line.pricedFor = undefined
    this.recalculatePriceOrAmount(this.quantityPriceAmountFields[0]!, 'count')
    this.updateDiscount()
  }

  /** Lets the changed field determine the price from now on, and recalculates the other fields. */
  private recalculateAfterPricingChange(changed: PricingField) {
    const line = this.goodMsg
    // a discount needs a reference price, so ignore it without one
    if (changed === 'discount' && toNumber(line.referPrice) === 0) {
      this.forgetTypedValue(changed)
      return
    }

    for (const field of pricingFields) if (field !== changed) this.forgetTypedValue(field)
    line.pricedFor = undefined
    // a typed price, discount or amount of 0 makes the product free, even if the field already contained 0
    const isFree = toNumber(line[changed]) === 0
    if (!isFree && isSameNumber(line[changed], this.lineBeforeInput[changed])) return

    if (this.wasQuantityMissingBeforeInput) line.count = 0
    if (changed === 'discount') this.setPriceFromDiscount()
    this.recalculatePriceOrAmount(this.quantityPriceAmountFields[0]!, changed === 'discount' ? 'price' : changed)
    // if there is a price but no quantity, the amount determines the quantity
    if (toNumber(line.count) === 0 && toNumber(line.price) > 0) {
      line.count = roundHalfUp($calculate.chu(line.amount, line.price), this.decimals)
    }
    this.updateDiscount()
  }

  private setPriceFromDiscount() {
    const { referPrice, discount } = this.goodMsg
    this.goodMsg.price = roundHalfUp($calculate.cheng(referPrice, $calculate.chu(discount, 100)), this.decimals)
  }
  /** Calculates the discount from the price, unless the user has typed the discount. */
  private updateDiscount() {
    const line = this.goodMsg
    if ('discount' in this.typedValues || toNumber(line.referPrice) === 0) return
    line.discount = calculateDiscountPercentage(line.price, line.referPrice)
  }

  /**
   * Sets the price and deduction rate for the current quantity if the price plan has quantity tiers. Values that the user has typed stay.
   * An existing line keeps its old values within the same tier: a price agreed for 12 pieces applies to 11, too.
   */
  private setPricesForQuantityTier() {
    const { goodMsg: line, typedValues, page } = this
    const oldLine = this.operation.item
    const tierPrices = page.getTierPrices(line)
    if (!tierPrices.referPrice) return

    const hasOldPrices = toNumber(oldLine.count) > 0 && page.hasPriceForCurrentCustomer(oldLine)
    const isSameTier = toComparableString(tierPrices) === toComparableString(page.getTierPrices(oldLine))
    const oldPrices: GoodsLine = hasOldPrices && isSameTier ? oldLine : {}
    const isFree = isFreeProduct(line)
    for (const field of Object.keys(tierPrices) as LineField[]) {
      const shouldKeepValue = field in typedValues || (isFree && field === 'price')
      if (!shouldKeepValue) Object.assign(line, { [field]: oldPrices[field] ?? tierPrices[field] })
    }
    if ('discount' in typedValues) this.setPriceFromDiscount()
  }

  /** Replaces a rounded price with its exact value if the user hasn't changed it, and rounds a changed amount to cents. */
  override correctInconsistentValues() {
    const { goodMsg: line, operation } = this
    this.restoreUnroundedPrices()
    if (line.amount !== operation.item.amount) line.amount = roundHalfUp(line.amount, 2)
  }
}
