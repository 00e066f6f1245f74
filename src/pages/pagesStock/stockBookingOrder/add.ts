import {
  attachmentsRow,
  calculateOrderExpiryDate,
  createDateHeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrderHeaderRows, PurchaseOrder } from '../purchase-order'

/** The editor for one-time orders to a supplier, which have an expiry date. */
export default class StockBookingOrder extends PurchaseOrder {
  override readonly hasKeypadSearch = true
  override readonly expiryField = 'validityTime'
  readonly baseUnitField = 'totalCount'

  readonly headerRows = [
    ...createOrderHeaderRows(),
    createDateHeaderRow('订货日期'),
    createDateHeaderRow('有效日期', 'validityTime'),
    remarkRow,
    attachmentsRow,
  ]

  protected override initFormTable() {
    if (!this.selectId) this.form.validityTime = calculateOrderExpiryDate()
  }

  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), 'page.size': 8 }
  }
}
