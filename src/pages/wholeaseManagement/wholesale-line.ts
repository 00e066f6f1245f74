import { $calculate, roundHalfUp } from '@/common/calculate'
import { money, priceFormat, toNumber } from '@/common/number-format'
import { normaliseValue } from '@/common/values'
import { amount, type LineField, type PopupField, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { isSameNumber } from '@/rules/amounts'
import { calculateDiscount, isFreeProduct } from './plan-prices'
import type { WholesaleEdit } from './wholesale-edit'

const percent = (label: string, key: LineField, kind?: PopupField['kind']): PopupField => ({
  key,
  label,
  kind,
  typed: true,
  show: value => money(value),
})

/** The fields that determine the price. The one that the user typed last applies. */
const pricingFields = ['price', 'discount', 'amount'] as const

/** The popup for a line of a wholesale order, sale or return. */
export class WholesaleLine<Page extends WholesaleEdit = WholesaleEdit> extends PricedPopup<Page> {
  override readonly canClearToZero = false
  override readonly canCalculatePrice = false
  override readonly canCalculateCount = true

  get title() {
    return `设定${this.page.quantityWord}数量`
  }

  /** Whether the popup shows the deduction rate (扣点率). The user can change it only for joint-venture products. */
  readonly hasDeductionRate: boolean = true
  private get canEditDeductionRate() {
    return this.hasDeductionRate && Boolean(this.goodMsg.hasJoint)
  }

  getNumberFields(): PopupField[] {
    const { quantityWord: word } = this.page
    return [
      quantity(`${word}数量`),
      quantity('赠送数量', 'giftCount'),
      ...(this.canEditDeductionRate ? [percent('扣点率(%)', 'pointVal')] : []),
      // hidden together with the wholesale price, which could be calculated from the discount and the line's price
      percent('折扣率(%)', 'discount', 'WHOLESALE_PRICE'),
      price(`${word}单价`),
      amount('金额小计', 'amount', { typed: true }),
    ]
  }

  override getChoiceFields() {
    const { referPrice, pointVal } = this.goodMsg
    const rate =
      this.hasDeductionRate && !this.canEditDeductionRate ? [{ label: '扣点率(%)', text: money(pointVal) }] : []
    return [{ label: '参考价', text: priceFormat(referPrice, 'WHOLESALE_PRICE') }, ...rate, ...super.getChoiceFields()]
  }

  /** Calculates the amount if there is none yet, for example because the line is new. */
  override start() {
    this.goodMsg.amount ??= this.calculateAmount()
  }

  /**
   * Whether the line had no quantity when the focused field got the focus. If so, whatever the user types into the price, discount or amount
   * also changes the quantity, which is then amount ÷ price.
   */
  private get isCountCalculated(): boolean {
    return toNumber(this.earlierTypedValues.count ?? this.operation.item.count) === 0
  }

  /** Recalculates the other fields. They depend on the quantity, and on what the user typed last: the price, the discount or the amount. */
  protected override recompute(changed: LineField) {
    const line = this.goodMsg
    if (changed === 'giftCount' || changed === 'pointVal') return
    // a discount needs a reference price, so ignore it without one
    if (changed === 'discount' && toNumber(line.referPrice) === 0) return this.forgetTypedValue(changed)
    const isQuantityChange = changed === 'count'
    if (!isQuantityChange) {
      for (const field of pricingFields) if (field !== changed) this.forgetTypedValue(field)
      line.pricedFor = undefined
    }
    // a typed price, discount or amount of 0 makes the product free, even if the field already contained 0
    const isFree = !isQuantityChange && toNumber(line[changed]) === 0
    const wasCountMissing = this.isCountCalculated
    if (!isFree && !(isQuantityChange && wasCountMissing) && isSameNumber(line[changed], this.lineBeforeInput[changed]))
      return
    if (!isQuantityChange && wasCountMissing) line.count = 0
    if (isQuantityChange) {
      this.applyQuantityTier()
      line.pricedFor = undefined
    }
    if (changed === 'discount') this.applyDiscount()
    this.recalculateCost(this.costFields[0]!, changed === 'discount' ? 'price' : changed)
    // if there is a price but no quantity, the amount determines the quantity
    if (!isQuantityChange && toNumber(line.count) === 0 && toNumber(line.price) > 0) {
      line.count = roundHalfUp($calculate.chu(line.amount, line.price), this.decimals)
    }
    if (!('discount' in this.typedValues) && toNumber(line.referPrice) !== 0) {
      line.discount = calculateDiscount(line.price, line.referPrice)
    }
  }

  private applyDiscount() {
    const { referPrice, discount } = this.goodMsg
    this.goodMsg.price = roundHalfUp($calculate.cheng(referPrice, $calculate.chu(discount, 100)), this.decimals)
  }

  /**
   * If the price plan has quantity tiers, sets the price and deduction rate for the current quantity. Values that the user has typed stay.
   * An existing line also keeps its old values while its quantity stays in the same tier: a price agreed for 12 pieces applies to 11, too.
   */
  private applyQuantityTier() {
    const { goodMsg: line, typedValues, page } = this
    const { item } = this.operation
    const tierPrices = page.getPricesForCount(line)
    if (!tierPrices.referPrice) return
    const isSameTier =
      toNumber(item.count) > 0 &&
      page.isPricedForCustomer(item) &&
      normaliseValue(tierPrices) === normaliseValue(page.getPricesForCount(item))
    const isFree = isFreeProduct(line)
    for (const field of Object.keys(tierPrices) as LineField[]) {
      if (field in typedValues || (isFree && field === 'price')) continue
      Object.assign(line, { [field]: (isSameTier ? item[field] : undefined) ?? tierPrices[field] })
    }
    if ('discount' in typedValues) this.applyDiscount()
  }

  /** Restores exact prices, and rounds a changed amount to cents. */
  override reconcileAmounts() {
    const { goodMsg: line, operation } = this
    this.restoreExactPrices()
    if (line.amount !== operation.item.amount) line.amount = roundHalfUp(line.amount, 2)
  }
}
