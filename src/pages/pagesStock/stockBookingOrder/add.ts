import { attachments, date, getLastValidDay, remark } from '@/documents/editor/header-rows'
import { createOrderRows, PurchaseOrder } from '../purchase-order'

/** The editor for one-time orders to a supplier, which have an expiry date. */
export default class StockBookingOrder extends PurchaseOrder {
  override readonly keypadSearch = true
  override readonly expiryField = 'validityTime'
  readonly smallUnit = 'totalCount'

  readonly headerRows = [...createOrderRows(), date('订货日期'), date('有效日期', 'validityTime'), remark, attachments]

  protected override initFormTable() {
    if (!this.selectId) this.form.validityTime = getLastValidDay()
  }

  protected override getLookupScope() {
    return { ...super.getLookupScope(), 'page.size': 8 }
  }
}
