import { divide, multiply } from '@/common/calculate'
import { countFormat, money, toNumber } from '@/common/number-format'
import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { calculateAmount, isEntered } from '@/rules/amounts'
import type StockInOrder from './add'

export class StockInOrderPopup extends PurchaseLinePopup<StockInOrder> {
  readonly title = '设定入库数量'
  override readonly baseUnitField = 'totalCount'
  override readonly hasProductionDate = true

  /**
   * The settings that say whether the user can type price and amount, and by what percentage the price may rise. Weighed products have
   * separate settings.
   */
  private get priceRules() {
    const settings = this.page.settingForm
    return this.goodMsg.hasFresh
      ? { canEdit: settings.improveWeighEnable, maxIncrease: settings.improveWeighOrderPrice }
      : { canEdit: settings.improveNormalEnable, maxIncrease: settings.improveNormalOrderPrice }
  }

  override getLineTexts() {
    const { purchaseCount } = this.goodMsg
    const choices = super.getLineTexts()
    if (!toNumber(purchaseCount)) return choices
    return [...choices, { label: '订货数量', text: countFormat(purchaseCount) }]
  }

  getNumberFields() {
    const { storeInOrderUpdatePrice, storeInOrderUpdateAmount } = this.page.settingForm
    const { canEdit } = this.priceRules
    return [
      createQuantityField('采购数量'),
      createQuantityField('赠送数量', 'giftCount'),
      createPriceField('采购单价', 'price', { isEditable: Boolean(canEdit && storeInOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', { isEditable: Boolean(canEdit && storeInOrderUpdateAmount) }),
      // retail prices have two decimals, like amounts, and everybody may see them
      createAmountField('原零售价', 'salePrice', { priceKind: null }),
      createAmountField('现零售价', 'salePrice2', { isEditable: true, priceKind: null }),
    ]
  }

  override setInitialValues() {
    super.setInitialValues()
    this.fillInMissingRetailPrice()
  }

  /** Sets the new retail price to the old one if the new one is 0 or missing. */
  private fillInMissingRetailPrice() {
    if (!toNumber(this.goodMsg.salePrice2)) this.goodMsg.salePrice2 = this.goodMsg.salePrice
  }

  /** Also rounds the amount to cents. Doesn't recalculate it from the price, because the price may be rounded. */
  override correctInconsistentValues() {
    super.correctInconsistentValues()
    this.fillInMissingRetailPrice()
    const { goodMsg: line } = this
    if (isEntered(line.count) && isEntered(line.amount)) line.amount = money(line.amount)
  }

  /** Resets a price that is too far above the old one, and returns an error message. Returns undefined if the price is valid. */
  protected override checkAndCorrectLineValues() {
    // with a maximum increase of 10 %, an old price of 5.00 allows 5.50
    const maxIncrease = toNumber(this.priceRules.maxIncrease)
    const maxPrice = divide(multiply(this.goodMsg.oldPrice, 100 + maxIncrease), 100)
    const isPriceLimited = maxIncrease > 0 && maxPrice > 0 && !this.isPriceHidden
    if (!isPriceLimited || !this.exceedsPrice(maxPrice)) return undefined

    this.resetToOldPrice()
    return `该商品的采购单价高于进货价调整比例${maxIncrease}%`
  }

  private exceedsPrice(maxPrice: number): boolean {
    const { count, price, amount } = this.goodMsg
    if (!toNumber(count)) return toNumber(price) > maxPrice
    // compare the amounts, because a price that was calculated from a rounded amount can be slightly too high
    return toNumber(amount) > toNumber(calculateAmount(count, maxPrice))
  }

  /** The amount that the user typed last. It stays known while they type a price, although the price then replaces the amount. */
  private get lastTypedAmount() {
    const { amount } = { ...this.earlierTypedValues, ...this.typedValues }
    return amount
  }
  /** Resets a rejected price. Also restores the amount that the user had typed before the price, or calculates the amount. */
  private resetToOldPrice(): void {
    const { goodMsg: line, lastTypedAmount } = this
    line.price = line.oldPrice
    if (toNumber(lastTypedAmount) > 0) {
      line.amount = lastTypedAmount
      this.markFieldAsTyped('amount')
    } else {
      this.recalculateFields('price')
    }
  }
}
