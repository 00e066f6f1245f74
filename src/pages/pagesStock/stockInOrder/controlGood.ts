import { $calculate } from '@/common/calculate'
import { countFormat, money, toNumber } from '@/common/number-format'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { amountOf, isSet } from '@/rules/amounts'
import type StockInOrder from './add'

export class StockInOrderLine extends PurchaseLine<StockInOrder> {
  readonly title = '设定入库数量'
  override readonly smallUnit = 'totalCount'
  override readonly needsDate = true

  /** The settings for which values can be typed and how far the price can rise. Weighed products have their own. */
  private get rules() {
    const settings = this.page.settingForm
    return this.goodMsg.hasFresh
      ? { enabled: settings.improveWeighEnable, rise: settings.improveWeighOrderPrice }
      : { enabled: settings.improveNormalEnable, rise: settings.improveNormalOrderPrice }
  }

  override choices() {
    const { purchaseCount } = this.goodMsg
    const ordered = toNumber(purchaseCount) ? [{ label: '订货数量', text: countFormat(purchaseCount) }] : []
    return [...super.choices(), ...ordered]
  }

  fields() {
    const { storeInOrderUpdatePrice, storeInOrderUpdateAmount } = this.page.settingForm
    const { enabled } = this.rules
    return [
      quantity('采购数量'),
      quantity('赠送数量', 'giftCount'),
      price('采购单价', 'price', { typed: Boolean(enabled && storeInOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(enabled && storeInOrderUpdateAmount) }),
      amount('原零售价', 'salePrice', { kind: null }),
      amount('现零售价', 'salePrice2', { typed: true, kind: null }),
    ]
  }

  override start() {
    super.start()
    this.keepSalePrice()
  }

  /** Resets the new retail price to the old one if it is 0 or missing. */
  private keepSalePrice() {
    if (!toNumber(this.goodMsg.salePrice2)) this.goodMsg.salePrice2 = this.goodMsg.salePrice
  }

  /** Keeps the amount to the cent, even if quantity × price gives another one because the price is rounded. */
  override settle() {
    super.settle()
    this.keepSalePrice()
    const { goodMsg: line } = this
    if (isSet(line.count) && isSet(line.amount)) line.amount = money(line.amount)
  }

  /**
   * Rejects and resets a price that is too far above the old one. Compares the amounts, because a small amount that is rounded up to the
   * next cent would look like a higher price.
   */
  protected override ownRefusal() {
    const { goodMsg: line } = this
    const rise = toNumber(this.rules.rise)
    const highest = $calculate.chu($calculate.cheng(line.oldPrice, 100 + rise), 100)
    const over = toNumber(line.count)
      ? toNumber(line.amount) > toNumber(amountOf(line.count, highest))
      : toNumber(line.price) > highest
    if (rise > 0 && highest > 0 && over && !this.blind) {
      line.price = line.oldPrice
      // the price was rejected, so restore the amount that the user typed before it
      const { amount } = { ...this.saidBefore, ...this.said }
      if (toNumber(amount) > 0) {
        line.amount = amount
        this.say('amount')
      } else this.recompute('price')
      return `该商品的采购单价高于进货价调整比例${rise}%`
    }
    return undefined
  }
}
