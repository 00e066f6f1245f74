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

/** The fields with which the user can set the price. The one that was typed last applies. */
const pricingFields = ['price', 'discount', 'amount'] as const

/** The popup for a line of a wholesale order, sale or return. */
export class WholesaleLine<Page extends WholesaleEdit = WholesaleEdit> extends PricedPopup<Page> {
  override readonly canClearToZero = false
  override readonly canCalculatePrice = false
  override readonly canCalculateCount = true

  get title() {
    return `设定${this.page.quantityWord}数量`
  }

  /** Whether the popup shows the deduction rate (扣点率). The user can only change the rate of joint-venture products. */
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

  /** Calculates the amount if the server hasn't sent it. */
  override start() {
    this.goodMsg.amount ??= this.calculateAmount()
  }

  /**
   * Whether the quantity is calculated from the amount, because nobody had entered a quantity when the focused field got the focus. Each
   * further change of the amount then calculates it again.
   */
  private get isCountCalculated(): boolean {
    return toNumber(this.earlierTypedValues.count ?? this.operation.item.count) === 0
  }

  /** Recalculates the other fields from the quantity and from the price, discount or amount, whichever the user typed last. */
  protected override recompute(changed: LineField) {
    const line = this.goodMsg
    if (changed === 'giftCount' || changed === 'pointVal') return
    // a discount needs a reference price, so ignore it without one
    if (changed === 'discount' && toNumber(line.referPrice) === 0) return this.forgetTypedValue(changed)
    const isQuantityChange = changed === 'count'
    if (!isQuantityChange) {
      for (const figure of pricingFields) if (figure !== changed) this.forgetTypedValue(figure)
      line.pricedFor = undefined
    }
    // a typed price, discount or amount of 0 makes the product free, even if the field already contained 0
    const isFree = !isQuantityChange && toNumber(line[changed]) === 0
    const calculatesCount = this.isCountCalculated
    if (!isFree && !(isQuantityChange && calculatesCount) && isSameNumber(line[changed], this.lineBeforeInput[changed]))
      return
    if (!isQuantityChange && calculatesCount) line.count = 0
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

  /** Calculates the price from the reference price and the discount. */
  private applyDiscount() {
    const { referPrice, discount } = this.goodMsg
    this.goodMsg.price = roundHalfUp($calculate.cheng(referPrice, $calculate.chu(discount, 100)), this.decimals)
  }

  /**
   * Sets price and deduction rate for the current quantity, if the price plan has quantity tiers. Values that the user has typed stay. An
   * existing line also keeps its old values while its quantity stays in the same tier: a price agreed for 12 pieces is valid for 11, too.
   */
  private applyQuantityTier() {
    const { goodMsg: line, typedValues, page } = this
    const { item } = this.operation
    const step = page.getPricesForCount(line)
    if (!step.referPrice) return
    const isSameTier =
      toNumber(item.count) > 0 &&
      page.isPricedForCustomer(item) &&
      normaliseValue(step) === normaliseValue(page.getPricesForCount(item))
    const isFree = isFreeProduct(line)
    for (const figure of Object.keys(step) as LineField[]) {
      if (figure in typedValues || (isFree && figure === 'price')) continue
      Object.assign(line, { [figure]: (isSameTier ? item[figure] : undefined) ?? step[figure] })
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
