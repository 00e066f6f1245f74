import { type Numeric, toNumber } from '@/common/number-format'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { smallUnits } from '@/rules/amounts'
import { boughtAt, firstOf } from '@/rules/price-basis'

/** Base class of the line popups in stock documents. The initial price is the product's stock cost. */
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

/** The popup for products that enter a warehouse. The user can change the price. */
export class StockInLine extends StockLine {
  override readonly needsDate = true

  /** A product that was never in stock has no stock cost yet. The initial price is then its purchase price. */
  protected override startPrice(stockCost: Numeric) {
    super.startPrice(firstOf(stockCost, boughtAt(this.goodMsg)))
  }

  fields() {
    return [quantity(this.countLabel), quantity('小单位数量', 'adjustCount'), price(), amount()]
  }
}

/** The popup for products that leave a warehouse. The price is their cost, or the cost of their batch, and is read-only. */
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
