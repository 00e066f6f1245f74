import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import { lowRetailPriceCheck, missingPurchasePriceCheck, PriceAdjustment } from '../price-edit'
import { defineOldValueField } from '../price-popup'
import { definePurchasePriceField, PurchasePopup } from '../purchase-popup'

export default class PurchasePriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'havePurchasePrice'
  readonly editableLineFields = ['purchasePrice', 'supplierId'] as const
  readonly fieldsWithOldValue = ['price', 'wxPrice', 'purchasePrice'] as const
  readonly popupTitle = '设定进货价'
  readonly popupFields = [definePurchasePriceField(), defineOldValueField('零售价', 'price')]
  protected readonly pricesInLineList = [{ caption: '进货价：', field: 'purchasePrice' }] as const

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override getExtraColumnTexts(line: GoodsLine) {
    return [{ left: line.supplierName || '--' }, ...super.getExtraColumnTexts(line)]
  }

  protected override get mistakeChecks() {
    return [missingPurchasePriceCheck, lowRetailPriceCheck]
  }

  /** Clears the chosen organisations when the user switches to all organisations. Other price adjustments keep them. */
  override apply(change: DocumentChange): Promise<boolean> {
    const { header } = change
    if (!header?.hasAll) return super.apply(change)
    return super.apply({ ...change, header: { ...header, merchants: [] } })
  }
}
