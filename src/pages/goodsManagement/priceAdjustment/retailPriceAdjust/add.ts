import { belowCost, freeOfCharge, PriceAdjustment } from '../price-edit'
import { before, margin, markup, rate, value } from '../price-popup'

export default class RetailPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveSalePrice'
  readonly lineFields = ['price', 'pointVal', 'specialPointVal'] as const
  readonly kept = [...this.lineFields, 'purchasePrice', 'deliveryPrice', 'wxPrice'] as const
  readonly popupTitle = '设定零售价'
  readonly popupRows = [
    before('原零售价', 'price'),
    value('现零售价', 'price'),
    margin('price'),
    markup('price'),
    rate('现扣点率（ ', 'pointVal'),
    rate('现活动扣点率（ ', 'specialPointVal'),
  ]
  override readonly capped = ['pointVal', 'specialPointVal'] as const
  override readonly titleList = ['商品/条码', '原零售价', '现零售价'] as const
  protected readonly cardRows = [['', 'price']] as const

  protected override readonly listsChosen = true
  protected override get rangeOpen() {
    return true
  }
  protected override get dateOpen() {
    return !this.selectId || (super.dateOpen && this.undated)
  }

  protected override get doubts() {
    return [freeOfCharge, belowCost]
  }
  protected override readonly syncs = true
}
