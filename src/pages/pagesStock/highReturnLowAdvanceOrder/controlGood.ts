import { subtract } from '@/common/calculate'
import { money, toNumber } from '@/common/number-format'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { calculateAmount, isMissing } from '@/rules/amounts'
import { getInitialPrice, getPurchasePriceBasis } from '@/rules/price-basis'
import type HighReturnLowAdvanceOrder from './add'

/** The popup for a quantity with two prices: what the supplier pays for the returned products, and what they cost when they come back. */
export class HighReturnLowAdvancePopup extends PricedPopup<HighReturnLowAdvanceOrder> {
  readonly title = '设定退货数量'
  override readonly baseUnitField = 'totalCount'
  override readonly hasProductionDate = true
  protected override get quantityPriceAmountFields() {
    return [
      { countField: 'count', priceField: 'outPrice', amountField: 'outAmount' },
      { countField: 'count', priceField: 'inPrice', amountField: 'inAmount' },
    ] as const
  }

  getNumberFields() {
    const { updatePrice, updateAmount } = this.page.settingForm
    const canEditPrices = Boolean(updatePrice)
    const canEditAmounts = Boolean(updateAmount)
    // the products are returned at one price, and received again at another
    const { outAmount, inAmount } = this.goodMsg
    const difference = money(subtract(outAmount, inAmount))
    return [
      createQuantityField('退货数量'),
      createAmountField('出入库金额差额', 'amount', { format: () => difference }),
      createPriceField('退货单价', 'outPrice', { isEditable: canEditPrices }),
      createAmountField('退货金额小计', 'outAmount', { isEditable: canEditAmounts }),
      createPriceField('入库单价', 'inPrice', { isEditable: canEditPrices }),
      createAmountField('入库金额小计', 'inAmount', { isEditable: canEditAmounts }),
    ]
  }

  /** Sets the initial prices of a new line, and calculates missing prices and amounts. */
  override setInitialValues() {
    const line = this.goodMsg
    if (this.isAddingLine) {
      Object.assign(line, this.page.getInitialPrices(line))
      // the new retail price starts as the old one
      line.salePrice2 = line.salePrice
    }

    this.fillInMissingPricesAndAmounts()
  }
  /** Sets missing prices to the usual purchase price, and calculates missing amounts. A saved price of 0 isn't missing. */
  private fillInMissingPricesAndAmounts(): void {
    const line = this.goodMsg
    const hasCount = toNumber(line.count) !== 0
    const priceBasis = getPurchasePriceBasis(this.page.settingForm)
    for (const { priceField, amountField } of this.quantityPriceAmountFields) {
      if (isMissing(line[priceField])) line[priceField] = getInitialPrice(line, priceBasis)
      if (hasCount) line[amountField] ??= calculateAmount(line.count, line[priceField])
    }
  }

  /**
   * Does nothing, because both amounts already match their prices. The base class would overwrite `price`, which contains the cost of the
   * batch in this document.
   */
  override correctInconsistentValues() {}
}
