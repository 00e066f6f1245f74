import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import { noPurchasePrice, PriceAdjustment, retailBelowPurchasePrice } from '../price-edit'
import { oldValueRow } from '../price-popup'
import { PurchasePopup, purchase } from '../purchase-popup'

export default class PurchasePriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'havePurchasePrice'
  readonly lineFields = ['purchasePrice', 'supplierId'] as const
  readonly rememberedFields = ['price', 'wxPrice', 'purchasePrice'] as const
  readonly popupTitle = '设定进货价'
  readonly popupRows = [purchase(), oldValueRow('零售价', 'price')]
  protected readonly cardPrices = [['进货价：', 'purchasePrice']] as const

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override getExtraLineValues(line: GoodsLine) {
    return [[line.supplierName || '--', '', ''] as const, ...super.getExtraLineValues(line)]
  }

  protected override get lineChecks() {
    return [noPurchasePrice, retailBelowPurchasePrice]
  }

  /** Clears the chosen organisations when the user switches to all organisations. Other price adjustments keep them. */
  override apply(change: DocumentChange): Promise<boolean> {
    return super.apply(change.header?.hasAll ? { ...change, header: { ...change.header, merchants: [] } } : change)
  }
}
