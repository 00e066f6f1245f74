import { type Numeric, toNumber } from '@/common/number-format'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toBaseUnits } from '@/rules/amounts'
import { getFirstNonZeroPrice, getPurchasePrice } from '@/rules/price-basis'

/** Base class of the popups for products that enter or leave a warehouse. The initial price is the cost of the stock (`stockCost`). */
abstract class StockPopup extends PricedPopup<DocumentEditMixin & { readonly countLabel: string }> {
  readonly countLabel = this.page.countLabel
  readonly title: string = `设定${this.countLabel}`
  override readonly baseUnitField: 'adjustCount' | 'totalCount' = 'adjustCount'

  override setInitialValues() {
    const { goodMsg: line, baseUnitField } = this
    this.setInitialPrice(line.stockCost)

    const areBaseUnitsMissing = toNumber(line.count) && !toNumber(line[baseUnitField])
    if (areBaseUnitsMissing) line[baseUnitField] = toBaseUnits(line.count, line.ratio)
  }
}

/** The popup for products that enter a warehouse. The user can change the price. */
export class StockInPopup extends StockPopup {
  override readonly hasProductionDate = true

  /** A product that was never in stock has no stock cost yet, so its initial price is the purchase price. */
  protected override setInitialPrice(stockCost: Numeric) {
    super.setInitialPrice(getFirstNonZeroPrice(stockCost, getPurchasePrice(this.goodMsg)))
  }

  getNumberFields() {
    return [
      createQuantityField(this.countLabel),
      createQuantityField('小单位数量', 'adjustCount'),
      createPriceField(),
      createAmountField(),
    ]
  }
}

/** The popup for products that leave a warehouse. The price is the cost of the product or of its batch. The user can't change it. */
export class StockOutPopup extends StockPopup {
  getNumberFields() {
    return [
      createQuantityField(this.countLabel),
      createQuantityField('小单位数量', 'adjustCount', { isEditable: false }),
      createPriceField('单价', 'price', { isEditable: false }),
      createAmountField(),
    ]
  }
}
