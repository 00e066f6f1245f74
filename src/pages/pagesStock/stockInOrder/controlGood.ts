import { $calculate } from '@/common/calculate'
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
      ? { enabled: settings.improveWeighEnable, rise: settings.improveWeighOrderPrice }
      : { enabled: settings.improveNormalEnable, rise: settings.improveNormalOrderPrice }
  }

  override getChoiceFields() {
    const { purchaseCount } = this.goodMsg
    const ordered = toNumber(purchaseCount) ? [{ label: '订货数量', text: countFormat(purchaseCount) }] : []
    return [...super.getChoiceFields(), ...ordered]
  }

  getNumberFields() {
    const { storeInOrderUpdatePrice, storeInOrderUpdateAmount } = this.page.settingForm
    const { enabled } = this.priceRules
    return [
      createQuantityField('采购数量'),
      createQuantityField('赠送数量', 'giftCount'),
      createPriceField('采购单价', 'price', { isEditable: Boolean(enabled && storeInOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', { isEditable: Boolean(enabled && storeInOrderUpdateAmount) }),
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

  /**
   * Rejects and resets a price that is too far above the old one. If there is a quantity, the amounts are compared instead, because a price
   * that was calculated from a rounded amount can be slightly too high.
   */
  protected override validateLineValues() {
    const { goodMsg: line } = this
    const rise = toNumber(this.priceRules.rise)
    const maxPrice = $calculate.chu($calculate.cheng(line.oldPrice, 100 + rise), 100)
    const isTooHigh = toNumber(line.count)
      ? toNumber(line.amount) > toNumber(calculateAmount(line.count, maxPrice))
      : toNumber(line.price) > maxPrice
    if (rise > 0 && maxPrice > 0 && isTooHigh && !this.isPriceHidden) {
      line.price = line.oldPrice
      // the price was rejected, so restore the amount that the user had typed before the price
      const { amount } = { ...this.earlierTypedValues, ...this.typedValues }
      if (toNumber(amount) > 0) {
        line.amount = amount
        this.markFieldAsTyped('amount')
      } else this.recalculateFields('price')
      return `该商品的采购单价高于进货价调整比例${rise}%`
    }
    return undefined
  }
}
