import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import { lowRetailPriceCheck, missingPurchasePriceCheck, PriceAdjustment } from '../price-edit'
import { createOldValueField } from '../price-popup'
import { createPurchasePriceField, PurchasePopup } from '../purchase-popup'

export default class PurchasePriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'havePurchasePrice'
  readonly editableLineFields = ['purchasePrice', 'supplierId'] as const
  readonly fieldsWithOldValue = ['price', 'wxPrice', 'purchasePrice'] as const
  readonly popupTitle = '设定进货价'
  readonly popupFields = [createPurchasePriceField(), createOldValueField('零售价', 'price')]
  protected readonly listedPrices = [['进货价：', 'purchasePrice']] as const

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override getExtraValueRows(line: GoodsLine) {
    return [[line.supplierName || '--', '', ''] as const, ...super.getExtraValueRows(line)]
  }

  protected override get lineChecks() {
    return [missingPurchasePriceCheck, lowRetailPriceCheck]
  }

  /** Clears the chosen organisations when the user switches to all organisations. Other price adjustments keep them. */
  override apply(change: DocumentChange): Promise<boolean> {
    return super.apply(change.header?.hasAll ? { ...change, header: { ...change.header, merchants: [] } } : change)
  }
}
