import { $calculate, roundHalfUp } from '@/common/calculate'
import { priceFormat, toNumber } from '@/common/number-format'
import type { LineField } from '@/documents/goods/line-popup'
import { WholesaleLine } from '@/pages/wholeaseManagement/wholesale-line'

/** The popup for a line of a sale that is created from a mall order. Calculated values have two decimals. */
export class MallSaleLine extends WholesaleLine {
  override readonly decimals = 2

  override getNumberFields() {
    const show = (value: unknown) => priceFormat(value, null)
    return super.getNumberFields().map(field => (field.counts ? { ...field, show } : field))
  }

  protected override recompute(changed: LineField) {
    super.recompute(changed)
    const line = this.goodMsg
    const units = $calculate.jia(line.count, line.giftCount)
    line.stockCount = roundHalfUp($calculate.cheng(units, toNumber(line.ratio) || 1), 2)
  }
}
