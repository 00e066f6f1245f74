import { attachmentsRow, createTextHeaderRow, remarkRow } from '@/documents/editor/header-rows'
import { createOrderHeaderRows, PurchaseOrder } from '../purchase-order'

/** The editor for standing orders, under which a supplier delivers products repeatedly. */
export default class ContinueBookingOrder extends PurchaseOrder {
  readonly baseUnitField = undefined
  override readonly isLookupLimitedToSupplier = true
  override readonly sourceFields = ['orderId', 'orderNo', 'orderName'] as const

  readonly headerRows = [
    ...createOrderHeaderRows({ paymentRule: 'never' }),
    remarkRow,
    createTextHeaderRow('使用次数', 'useCount'),
    createTextHeaderRow('末次日期', 'lastStoreDate'),
    createTextHeaderRow('末次单号', 'storeVoucherNo'),
    attachmentsRow,
  ]

  /** Hides products of other suppliers, whatever the settings say. */
  override getProductPickerProps() {
    return { ...super.getProductPickerProps(), hiddenSupplier: true }
  }
}
