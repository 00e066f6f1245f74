import { type Numeric, toNumber } from '@/common/number-format'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { smallUnits } from '@/rules/amounts'
import { boughtAt, firstOf } from '@/rules/price-basis'

/** The popup of a stock document's line. Its price starts from the goods' stock cost. */
abstract class StockLine extends PricedPopup<DocumentEditMixin & { readonly countLabel: string }> {
  readonly countLabel = this.page.countLabel
  readonly title: string = `设定${this.countLabel}`
  override readonly smallUnit: 'adjustCount' | 'totalCount' = 'adjustCount'

  override start() {
    const { goodMsg: line, smallUnit } = this
    this.startPrice(line.stockCost)
    if (toNumber(line.count) && !toNumber(line[smallUnit])) line[smallUnit] = smallUnits(line.count, line.ratio)
  }
}

/** Goods that come into a warehouse, at a price that the user may name. */
export class StockInLine extends StockLine {
  override readonly needsDate = true

  /** The first of them have no stock cost yet: they cost what they are bought for. */
  protected override startPrice(stockCost: Numeric) {
    super.startPrice(firstOf(stockCost, boughtAt(this.goodMsg)))
  }

  fields() {
    return [quantity(this.countLabel), quantity('小单位数量', 'adjustCount'), price(), amount()]
  }
}

/** Goods that leave a warehouse, at what they or their batch have cost. */
export class StockOutLine extends StockLine {
  fields() {
    return [
      quantity(this.countLabel),
      quantity('小单位数量', 'adjustCount', { typed: false }),
      price('单价', 'price', { typed: false }),
      amount(),
    ]
  }
}
