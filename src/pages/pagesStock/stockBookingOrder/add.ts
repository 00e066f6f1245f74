import { attachments, date, lastDay, remark } from '@/documents/editor/header-rows'
import { orderedFrom, PurchaseOrder } from '../purchase-order'

/** The editor for one-time orders to a supplier. They expire on a date. */
export default class StockBookingOrder extends PurchaseOrder {
  override readonly searches = true
  override readonly endsOn = 'validityTime'
  readonly smallUnit = 'totalCount'

  readonly headerRows = [...orderedFrom(), date('订货日期'), date('有效日期', 'validityTime'), remark, attachments]

  protected override initFormTable() {
    if (!this.selectId) this.form.validityTime = lastDay()
  }

  protected override lookupScope() {
    return { ...super.lookupScope(), 'page.size': 8 }
  }
}
