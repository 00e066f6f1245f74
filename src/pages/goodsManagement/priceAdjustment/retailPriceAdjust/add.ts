import { lowRetailPriceCheck, missingRetailPriceCheck, PriceAdjustment } from '../price-edit'
import {
  defineDeductionRateField,
  defineMarginField,
  defineMarkupField,
  defineNewValueField,
  defineOldValueField,
} from '../price-popup'

export default class RetailPriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveSalePrice'
  readonly editableLineFields = ['price', 'pointVal', 'specialPointVal'] as const
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice', 'deliveryPrice', 'wxPrice'] as const
  readonly popupTitle = '设定零售价'
  readonly popupFields = [
    defineOldValueField('原零售价', 'price'),
    defineNewValueField('现零售价', 'price'),
    defineMarginField('price'),
    defineMarkupField('price'),
    defineDeductionRateField('现扣点率（ {old}）', 'pointVal'),
    defineDeductionRateField('现活动扣点率（ {old}）', 'specialPointVal'),
  ]
  override readonly cappedRates = ['pointVal', 'specialPointVal'] as const
  override readonly titleList = ['商品/条码', '原零售价', '现零售价'] as const
  protected readonly pricesInLineList = [{ caption: '', field: 'price' }] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get isOrganisationRangeEditable() {
    return true
  }
  protected override get isEffectiveDateEditable() {
    return !this.selectId || (super.isEffectiveDateEditable && this.wasEffectiveDateUnusable)
  }

  protected override get mistakeChecks() {
    return [missingRetailPriceCheck, lowRetailPriceCheck]
  }
  protected override readonly updatesDevicesOnApproval = true
}
