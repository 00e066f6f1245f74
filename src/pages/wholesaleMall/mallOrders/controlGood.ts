import { $calculate } from '@/common/calculate'
import { money, type Numeric, toNumber } from '@/common/number-format'
import { amount, type LineField, LinePopup, type PopupField } from '@/documents/goods/line-popup'
import { costOf, isMissing, sameFigure } from '@/rules/amounts'

const counted = (label: string, key: LineField, typed: boolean): PopupField => ({
  key,
  label,
  typed,
  counts: true,
  show: value => String(value ?? '--'),
})

/** The popup of a line that was ordered in the mall: how much is delivered, and what is really charged for it. */
export class MallOrderLine extends LinePopup {
  readonly title = '设定入库数量'
  override readonly emptyIsNone = false
  override readonly smallUnit = 'totalCount'

  protected fields() {
    return [
      counted('SPU数量', 'count', true),
      counted('商品数量', 'totalCount', false),
      amount('应收金额', 'shouldAmount'),
      amount('优惠金额', 'giftAmount'),
      amount('实收金额', 'realAmount', { typed: true }),
      amount('实际单价', 'avgPrice', { typed: true, show: money }),
    ]
  }

  override start() {
    const { stockCount: sysStockCount, giftCount } = this.goodMsg
    Object.assign(this.goodMsg, { sysStockCount, giftCount: giftCount || 0 })
  }

  /** How many goods so many of what was ordered are: nobody knows it where the line doesn't tell how many are in one. */
  private goodsIn(count: Numeric): Numeric {
    const { count: ordered, totalCount } = this.operation.item
    const isKnown = toNumber(ordered) > 0 && toNumber(totalCount) > 0
    return isKnown ? $calculate.chu($calculate.cheng(totalCount, count), ordered) : undefined
  }

  /** Amounts keep every decimal. One that was typed is what all of it costs, however many, until a price comes after it. */
  protected override recompute(changed: LineField) {
    const line = this.goodMsg
    if (changed === 'avgPrice') this.unsay('realAmount')
    if (sameFigure(line[changed], this.held[changed])) return
    const { realAmount: paid } = this.said
    const { count, shouldAmount } = line
    if (changed === 'count') line.totalCount = this.goodsIn(count)
    line.realAmount = paid ?? costOf(line, this.operation.item, ['count', 'avgPrice', 'realAmount'])
    if (!isMissing(paid) && toNumber(count) !== 0) line.avgPrice = $calculate.chu(paid, count)
    // of goods that the mall hasn't reckoned up yet nobody knows a discount
    line.giftAmount = toNumber(shouldAmount) === 0 ? 0 : $calculate.jian(shouldAmount, line.realAmount)
  }
}
