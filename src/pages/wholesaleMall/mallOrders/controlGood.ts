import { divide, multiply, subtract } from '@/common/calculate'
import { money, type Numeric, toNumber } from '@/common/number-format'
import { createAmountField, type LineField, LinePopup, type NumberField } from '@/documents/goods/line-popup'
import { calculateEditedAmount, isMissing, isSameNumber } from '@/rules/amounts'

const createCountField = (label: string, key: LineField, { isEditable }: { isEditable: boolean }): NumberField => ({
  key,
  label,
  isEditable,
  isQuantity: true,
  format: value => String(value ?? '--'),
})

/** The line fields for the quantity, the price and the amount that the customer is charged. */
const chargedAmountFields = { countField: 'count', priceField: 'avgPrice', amountField: 'realAmount' } as const

/** The popup for a line of an order from the online mall. The user can correct the quantity and the charged amount. */
export class MallOrderLinePopup extends LinePopup {
  readonly title = '设定入库数量'
  override readonly canClearToZero = false
  override readonly baseUnitField = 'totalCount'

  protected getNumberFields() {
    return [
      createCountField('SPU数量', 'count', { isEditable: true }),
      createCountField('商品数量', 'totalCount', { isEditable: false }),
      createAmountField('应收金额', 'shouldAmount'),
      createAmountField('优惠金额', 'giftAmount'),
      createAmountField('实收金额', 'realAmount', { isEditable: true }),
      createAmountField('实际单价', 'avgPrice', { isEditable: true, format: money }),
    ]
  }

  override setInitialValues() {
    const { stockCount: sysStockCount, giftCount } = this.goodMsg
    Object.assign(this.goodMsg, { sysStockCount, giftCount: giftCount || 0 })
  }

  /** Converts packs to pieces: three packs of twelve are 36. Returns undefined if the order doesn't tell the size of a pack. */
  private convertPacksToPieces(packCount: Numeric): Numeric {
    const { count: orderedPacks, totalCount: orderedPieces } = this.operation.item
    const isPackSizeKnown = toNumber(orderedPacks) > 0 && toNumber(orderedPieces) > 0
    if (!isPackSizeKnown) return undefined
    return divide(multiply(orderedPieces, packCount), orderedPacks)
  }

  /** Recalculates the other fields after a change. Between price and charged amount, the one that was typed last counts. */
  protected override recalculateFields(changed: LineField) {
    const line = this.goodMsg
    // from now on, the amount follows from the price, even if the user has only typed the same price again
    if (changed === 'avgPrice') this.unmarkFieldAsTyped('realAmount')
    const isUnchanged = isSameNumber(line[changed], this.lineBeforeInput[changed])
    if (isUnchanged) return

    if (changed === 'count') line.totalCount = this.convertPacksToPieces(line.count)
    this.recalculateChargedAmountOrPrice()
    this.recalculateDiscount()
  }

  /** Calculates the charged amount from the price. But if the user has typed the amount, it stays, and the price is calculated. */
  private recalculateChargedAmountOrPrice() {
    const { goodMsg: line, operation } = this
    const { realAmount: typedAmount } = this.typedValues
    if (isMissing(typedAmount)) {
      // with the original quantity and price, the amount is the original one, too
      line.realAmount = calculateEditedAmount(line, operation.item, chargedAmountFields)
      return
    }

    line.realAmount = typedAmount
    const hasCount = toNumber(line.count) !== 0
    if (hasCount) line.avgPrice = divide(typedAmount, line.count)
  }

  /** Calculates the discount: the full amount minus the charged amount. */
  private recalculateDiscount() {
    const { shouldAmount: fullAmount, realAmount: chargedAmount } = this.goodMsg
    // the mall calculates the full amount; without it, the discount is unknown
    const isFullAmountKnown = toNumber(fullAmount) !== 0
    this.goodMsg.giftAmount = isFullAmountKnown ? subtract(fullAmount, chargedAmount) : 0
  }
}
