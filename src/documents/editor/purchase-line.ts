import { PricedPopup } from '@/documents/goods/priced-popup'
import type { SupplierDocumentEdit } from './supplier-edit'

/** The popup for a line in a purchase document. A new line gets the price from the source document or, without one, the default price. */
export abstract class PurchaseLinePopup<
  Page extends SupplierDocumentEdit = SupplierDocumentEdit,
> extends PricedPopup<Page> {
  override readonly shouldCalculateMissingCount = true

  override setInitialValues(): void {
    const { goodMsg: line, page } = this
    line.oldCount = line.count
    line.giftCount ||= 0
    if (this.isAddingLine) Object.assign(line, page.getInitialPrices(line), page.agreedPrices?.findPrices(line))
  }
}
