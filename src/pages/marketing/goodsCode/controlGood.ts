import { countFormat, formatAmount, money, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { type LineField, LinePopup } from '@/documents/goods/line-popup'
import { getDiscountedPrice } from '../discounted'

/** The popup in which the user enters a product's discount rate and the number of pieces that get a discount code. */
export class DiscountCodePopup extends LinePopup {
  readonly title = '设定折扣率'
  override readonly canClearToZero = false

  override setInitialValues(): void {
    const { goodMsg: line } = this
    if (!this.isAddingLine) return
    const { sellWay, state, price } = line
    Object.assign(line, { sellWay: getEnumKey(sellWay), state: getEnumKey(state) })
    Object.assign(line, { oldPrice: price, discountRate: 0, discountCount: 1 })
  }

  getNumberFields() {
    return [
      { key: 'discountRate', label: '折扣率', format: (rate: unknown) => `${money(rate)}%`, isEditable: true },
      {
        key: 'discountCount',
        label: '折扣码数量',
        format: (count: unknown) => String(toNumber(count)),
        isEditable: true,
        isWholeNumber: true,
      },
    ] as const satisfies ReturnType<LinePopup['getNumberFields']>
  }

  /** Returns the weight and the price of a piece that was weighed on the store's scales, if its barcode contains them. */
  override getChoiceFields() {
    const { customBar, count, total } = this.goodMsg
    if (!customBar) return []
    const weighed = toNumber(count) ? [{ label: '数量', text: countFormat(count) }] : []
    return toNumber(total) ? [...weighed, { label: '金额', text: formatAmount(total, null) }] : weighed
  }

  protected override recalculateFields(changed: LineField): void {
    const { discountRate, oldPrice } = this.goodMsg
    if (changed === 'discountRate') this.goodMsg.price = getDiscountedPrice(oldPrice, discountRate)
  }

  protected override validateLineValues(): string | undefined {
    const rate = toNumber(this.goodMsg.discountRate)
    if (rate <= 100) return rate > 0 ? undefined : '折扣必须大于0'
    this.goodMsg.discountRate = 100
    this.recalculateFields('discountRate')
    return '折扣率不能大于100%'
  }
}
