import { noRetailPrice, PriceAdjustment, retailBelowPurchasePrice } from '../price-edit'
import { marginRow, markupRow, oldValueRow, rateRow, value } from '../price-popup'

export default class RetailPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveSalePrice'
  readonly lineFields = ['price', 'pointVal', 'specialPointVal'] as const
  readonly rememberedFields = [...this.lineFields, 'purchasePrice', 'deliveryPrice', 'wxPrice'] as const
  readonly popupTitle = '设定零售价'
  readonly popupRows = [
    oldValueRow('原零售价', 'price'),
    value('现零售价', 'price'),
    marginRow('price'),
    markupRow('price'),
    rateRow('现扣点率（ ', 'pointVal'),
    rateRow('现活动扣点率（ ', 'specialPointVal'),
  ]
  override readonly cappedRates = ['pointVal', 'specialPointVal'] as const
  override readonly titleList = ['商品/条码', '原零售价', '现零售价'] as const
  protected readonly cardPrices = [['', 'price']] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get canSwitchToAll() {
    return true
  }
  protected override get isDateEditable() {
    return !this.selectId || (super.isDateEditable && this.lacksSavedDate)
  }

  protected override get lineChecks() {
    return [noRetailPrice, retailBelowPurchasePrice]
  }
  protected override readonly canUpdateDevices = true
}
