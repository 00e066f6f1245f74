import { add, multiply, roundHalfUp } from '@/common/calculate'
import { formatWithPriceDecimals, toNumber } from '@/common/number-format'
import type { LineField } from '@/documents/goods/line-popup'
import { WholesaleLinePopup } from '@/pages/wholeaseManagement/wholesale-line'

/** The popup for a line of a sale that is created from a mall order. Calculated values have two decimals. */
export class MallSaleLinePopup extends WholesaleLinePopup {
  override readonly decimals = 2

  override getNumberFields() {
    return super
      .getNumberFields()
      .map(field => (field.isQuantity ? { ...field, format: formatWithPriceDecimals } : field))
  }

  protected override recalculateFields(changed: LineField) {
    super.recalculateFields(changed)
    const line = this.goodMsg
    const units = add(line.count, line.giftCount)
    line.stockCount = roundHalfUp(multiply(units, toNumber(line.ratio) || 1), 2)
  }
}
