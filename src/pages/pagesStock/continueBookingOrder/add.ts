import { attachments, remark, text } from '@/documents/editor/header-rows'
import { createOrderRows, PurchaseOrder } from '../purchase-order'

/** The editor for standing orders to a supplier, for which products are received again and again. */
export default class ContinueBookingOrder extends PurchaseOrder {
  readonly smallUnit = undefined
  override readonly findsOwnOnly = true
  override readonly sourceFields = ['orderId', 'orderNo', 'orderName'] as const

  readonly headerRows = [
    ...createOrderRows({ paymentRule: 'never' }),
    remark,
    text('使用次数', 'useCount'),
    text('末次日期', 'lastStoreDate'),
    text('末次单号', 'storeVoucherNo'),
    attachments,
  ]

  /** Hides products of other suppliers, whatever the settings say. */
  override getPickerProps() {
    return { ...super.getPickerProps(), hiddenSupplier: true }
  }
}
