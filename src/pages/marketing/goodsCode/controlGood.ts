import { countFormat, money, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { type LineField, LinePopup, type LineText, type NumberField } from '@/documents/goods/line-popup'
import { getDiscountedPrice } from '../discounted'

/** The popup in which the user enters a product's discount rate and the number of pieces that get a discount code. */
export class DiscountCodePopup extends LinePopup {
  readonly title = '设定折扣率'
  override readonly canClearToZero = false

  /** Converts the chosen product to a new line for one piece. The user still has to enter the discount rate. */
  override setInitialValues(): void {
    if (!this.isAddingLine) return
    const line = this.goodMsg
    // a product contains keys with their texts, such as { key: 'NORMAL', text: '购销' }, a line only the keys
    line.sellWay = getEnumKey(line.sellWay)
    line.state = getEnumKey(line.state)
    line.oldPrice = line.price
    line.discountRate = 0
    line.discountCount = 1
  }

  getNumberFields(): NumberField[] {
    return [
      { key: 'discountRate', label: '折扣率', format: rate => `${money(rate)}%`, isEditable: true },
      {
        key: 'discountCount',
        label: '折扣码数量',
        format: count => String(toNumber(count)),
        isEditable: true,
        isWholeNumber: true,
      },
    ]
  }

  /** Returns the quantity and the amount of a piece that was weighed on the store's scales, if its barcode (`customBar`) contains them. */
  override getLineTexts() {
    const { customBar, count, total } = this.goodMsg
    if (!customBar) return []

    const fields: LineText[] = []
    if (toNumber(count)) fields.push({ label: '数量', text: countFormat(count) })
    if (toNumber(total)) fields.push({ label: '金额', text: money(total) })
    return fields
  }

  protected override recalculateFields(changed: LineField): void {
    const { discountRate, oldPrice } = this.goodMsg
    if (changed === 'discountRate') this.goodMsg.price = getDiscountedPrice(oldPrice, discountRate)
  }

  /** Returns an error if the discount rate is 0 or less, or more than 100. If it is more than 100, it is also reset to 100. */
  protected override checkAndCorrectLineValues(): string | undefined {
    const rate = toNumber(this.goodMsg.discountRate)
    if (rate <= 0) return '折扣必须大于0'
    if (rate <= 100) return undefined

    this.goodMsg.discountRate = 100
    this.recalculateFields('discountRate')
    return '折扣率不能大于100%'
  }
}
