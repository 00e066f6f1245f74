import { divide, multiply } from '@/common/calculate'
import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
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
import { type AmountFields, calculateEditedAmount, isMissing, isSameRoundedPrice, roundToCents } from '@/rules/amounts'
import { isWeighed } from '@/rules/weights'
import { ContainerPopup, isMatchingAmount } from '../container-popup'
import type PurchaseAcceptance from './add'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** The accepted values. Each corresponds to a value that the buyer has entered: `confirmUnitPrice` to `unitPrice`, for example. */
    confirmUnitPrice?: Numeric
    confirmPurchaseRatio?: Numeric
    confirmGrossWeight?: Numeric
    confirmTareWeight?: Numeric
    confirmTotalCount?: Numeric
    confirmTotalGrossWeight?: Numeric
    confirmTotalTareWeight?: Numeric
    confirmPrice?: Numeric
  }
}

/**
 * Returns the price that was paid for one container. The price in the purchase task may be rounded: if it doesn't match the paid amount,
 * returns amount ÷ quantity instead.
 */
export function getPricePaidPerContainer({ unitCount, unitPrice, amount }: GoodsLine): Numeric {
  if (!toNumber(unitCount) || !toNumber(amount)) return unitPrice
  return isMatchingAmount(amount, unitCount, unitPrice) ? unitPrice : divide(amount, unitCount)
}

const acceptanceFields = {
  containerCount: 'confirmUnitCount',
  containerPrice: 'confirmUnitPrice',
  amount: 'confirmAmount',
  quantityPerContainer: 'confirmPurchaseRatio',
  grossWeight: 'confirmGrossWeight',
  tareWeight: 'confirmTareWeight',
  totalQuantity: 'confirmCount',
  pricePerUnit: 'confirmPrice',
  totalGrossWeight: 'confirmTotalGrossWeight',
  totalTareWeight: 'confirmTotalTareWeight',
} as const

/** The popup in which the user enters how much of a product has arrived. */
export class AcceptedLinePopup extends ContainerPopup<PurchaseAcceptance> {
  override readonly title = '设定验收数量'
  override readonly hasProductionDate = true
  override get fieldNames() {
    return acceptanceFields
  }

  /** Fills in how much the containers hold and weigh, and their price, if these are missing. */
  override setInitialValues(): void {
    const line = this.goodMsg
    if (!toNumber(line.confirmPurchaseRatio)) {
      line.confirmPurchaseRatio = toNumber(line.purchaseRatio) || this.initialQuantityPerContainer
    }
    if (isMissing(line.confirmTotalGrossWeight)) this.calculateTotalWeights()
    this.fillInContainerPrice()
  }
  /** Calculates a missing container price: the expected price per unit, such as 5.00 for 1 kg, × the container's content. */
  private fillInContainerPrice(): void {
    const { confirmUnitCount, confirmUnitPrice } = this.goodMsg
    // without an expected price, the container's price doesn't change with its weight any more
    const areContainersAccepted = toNumber(confirmUnitCount) !== 0
    if (!areContainersAccepted) this.setExpectedPurchasePrice()
    if (!toNumber(confirmUnitPrice)) this.calculateContainerPrice()
  }

  protected getNumberFields(): NumberField[] {
    const fields = [
      createQuantityField('验收容器数量', 'confirmUnitCount'),
      createPriceField('验收容器单价', 'confirmUnitPrice'),
      createAmountField('验收金额', 'confirmAmount', { isEditable: true }),
    ]
    if (!isWeighed(this.goodMsg)) return fields

    // of a weighed product, `confirmPurchaseRatio` is the net weight of one container, and `confirmCount` that of all containers
    return [
      ...fields,
      createQuantityField('验收单位毛重', 'confirmGrossWeight'),
      createQuantityField('验收单位皮重', 'confirmTareWeight'),
      createQuantityField('验收单位净重', 'confirmPurchaseRatio'),
      createQuantityField('验收毛重合计', 'confirmTotalGrossWeight', { isEditable: false }),
      createQuantityField('验收皮重合计', 'confirmTotalTareWeight', { isEditable: false }),
      createQuantityField('验收净重合计', 'confirmCount', { isEditable: false }),
    ]
  }

  override getLineTexts(): LineText[] {
    const { purchaseUnit = '', unitCount } = this.goodMsg
    return [
      { label: '采购容器', text: purchaseUnit },
      { label: '采购数量', text: toComparableString(unitCount) },
    ]
  }

  /**
   * Returns the line with the exact price that was paid, unless the user has changed the price. The displayed price is rounded to four
   * decimals, so quantity × price would give a different amount.
   */
  private restoreExactPaidPrice(line: GoodsLine): GoodsLine {
    const paidPrice = getPricePaidPerContainer(line)
    if (toNumber(paidPrice) <= 0) return line

    const hasPaidPrice = isSameRoundedPrice(line.confirmUnitPrice, paidPrice)
    return hasPaidPrice ? { ...line, confirmUnitPrice: paidPrice } : line
  }

  /**
   * The line as it was when this popup opened. If nothing had been accepted yet, the buyer's quantity and amount replace the accepted ones.
   * The accepted amount is then calculated in proportion to the buyer's amount.
   */
  protected override get originalLine(): GoodsLine {
    const { item } = this.operation
    const hasAcceptedQuantity = toNumber(item.confirmUnitCount) !== 0
    return hasAcceptedQuantity ? item : { ...item, confirmUnitCount: item.unitCount, confirmAmount: item.amount }
  }
  protected override calculateAmountFromPrice(fields = this.quantityPriceAmountFields[0]): string {
    const line = this.restoreExactPaidPrice(this.goodMsg)
    const originalLine = this.restoreExactPaidPrice(this.originalLine)
    return roundToCents(calculateEditedAmount(line, originalLine, fields))
  }

  /** False even if prices are hidden from the user, because an accepted product has no earlier price to keep. */
  protected override get shouldKeepLoadedPrice() {
    return false
  }

  /** Whether the user has entered the accepted quantity, now or earlier. If so, a typed amount doesn't change the quantity. */
  private get hasEnteredQuantity(): boolean {
    return 'confirmUnitCount' in this.typedValues || toNumber(this.operation.item.confirmUnitCount) > 0
  }

  /** Calculates the price from the amount. But until the user has entered a quantity, calculates the quantity, and keeps the price. */
  protected override setPriceFromAmount(fields: AmountFields): void {
    const hasPriceAndAmount = this.getFieldAsNumber('containerPrice') !== 0 && this.getFieldAsNumber('amount') !== 0
    const shouldCalculateQuantity = !this.hasEnteredQuantity && hasPriceAndAmount
    if (shouldCalculateQuantity) this.setQuantityFromAmount()
    else super.setPriceFromAmount(fields)
  }
  private setQuantityFromAmount(): void {
    const { confirmAmount, confirmUnitPrice } = this.restoreExactPaidPrice(this.goodMsg)
    this.setRoundedValue('containerCount', divide(confirmAmount, confirmUnitPrice))
  }

  /** Whether the user has typed an amount, but no quantity, so that the quantity was calculated from the amount. */
  private get isQuantityCalculated(): boolean {
    return !this.hasEnteredQuantity && toNumber(this.typedValues.confirmAmount) > 0
  }
  /** Recalculates the amount for a new price. But if the quantity was calculated from a typed amount, recalculates the quantity instead. */
  protected override recalculateForNewPrice(fields: AmountFields): void {
    const hasPrice = toNumber(this.goodMsg.confirmUnitPrice) > 0
    const mustKeepAmount = hasPrice && this.isQuantityCalculated
    if (!mustKeepAmount) {
      super.recalculateForNewPrice(fields)
      return
    }

    this.setQuantityFromAmount()
    // the price is now the value that was typed last, so further changes recalculate the amount
    this.unmarkFieldAsTyped('confirmAmount')
  }

  /** Does nothing while the tare is above the gross weight, because the user is probably still typing one of the two. */
  protected override calculateQuantityPerContainer(): void {
    const isTareTooHigh = this.getFieldAsNumber('tareWeight') > this.getFieldAsNumber('grossWeight')
    if (!isTareTooHigh) super.calculateQuantityPerContainer()
  }

  protected override calculateTotals(changed?: LineField): void {
    if (changed === acceptanceFields.quantityPerContainer) this.calculateContainerPrice()
    super.calculateTotals(changed)
    // the quantity in base units, such as bottles instead of boxes
    const { confirmCount, ratio } = this.goodMsg
    this.goodMsg.confirmTotalCount = formatTwoToFourDecimals(multiply(confirmCount, toNumber(ratio) || 1))
  }
}
