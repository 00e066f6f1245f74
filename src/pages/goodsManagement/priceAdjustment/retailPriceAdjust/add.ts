import { lowRetailPriceCheck, missingRetailPriceCheck, PriceAdjustment } from '../price-edit'
import {
  createDeductionRateField,
  createMarginField,
  createMarkupField,
  createNewValueField,
  createOldValueField,
} from '../price-popup'

export default class RetailPriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveSalePrice'
  readonly editableLineFields = ['price', 'pointVal', 'specialPointVal'] as const
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice', 'deliveryPrice', 'wxPrice'] as const
  readonly popupTitle = '设定零售价'
  readonly popupFields = [
    createOldValueField('原零售价', 'price'),
    createNewValueField('现零售价', 'price'),
    createMarginField('price'),
    createMarkupField('price'),
    createDeductionRateField('现扣点率（ ', 'pointVal'),
    createDeductionRateField('现活动扣点率（ ', 'specialPointVal'),
  ]
  override readonly cappedRates = ['pointVal', 'specialPointVal'] as const
  override readonly titleList = ['商品/条码', '原零售价', '现零售价'] as const
  protected readonly listedPrices = [['', 'price']] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get canToggleAllOrganisations() {
    return true
  }
  protected override get isEffectiveDateEditable() {
    return !this.selectId || (super.isEffectiveDateEditable && this.wasLoadedWithoutValidDate)
  }

  protected override get lineChecks() {
    return [missingRetailPriceCheck, lowRetailPriceCheck]
  }
  protected override readonly updatesDevicesOnApproval = true
}
