import { formatAmount, money } from '@/common/number-format'
import { pickFields } from '@/common/values'
import type { VoucherHeader } from '@/common/voucher'
import {
  createSourceDocumentList,
  createSourceDocumentsRow,
  openSourceDocumentPicker,
  parseSourceDocuments,
  type SourceRef,
} from '@/documents/editor/source-documents'
import { loadReceiptContentFromOrders } from '@/documents/editor/supplier-sources'
import { createReceiptStateCardRow, type DocumentCardRow } from '@/lists/card-rows'

/** Returns the purchase orders from which a receipt was created. */
export function getSourceOrders({ orderInfos, orderId, orderNo }: VoucherHeader): SourceRef[] {
  const orders = parseSourceDocuments(orderInfos)
  return orders.length > 0 ? orders : createSourceDocumentList(orderId, orderNo)
}

/** The header fields that a receipt has in common with its purchase orders. */
const fieldsFromOrders = [
  'merchantId',
  'merchantName',
  'warehouseId',
  'warehouseName',
  'supplierId',
  'supplierName',
] as const

const quantityAmountRow: DocumentCardRow = {
  label: '数量金额',
  text: ({ count, amount }, kind) => `${money(count)} / ${formatAmount(amount, kind)}`,
  isBold: true,
}

/** The header row for the purchase orders of a receipt. Choosing orders sets organisation, warehouse, supplier and lines. */
export const ordersRow = createSourceDocumentsRow({
  label: '订货单',
  field: 'orderInfos',
  getSources: getSourceOrders,
  chooseSourceDocuments({ form }) {
    const { supplierId = '', supplierName = '' } = form
    // the picker may no longer list the chosen orders, so fill in their missing fields from the header
    const commonValues = pickFields(form, fieldsFromOrders)
    const chosen = getSourceOrders(form).map(order => ({ ...commonValues, ...order }))

    return openSourceDocumentPicker(form, {
      voucherType: 'SL_PURCHASE_ORDER',
      priceKind: 'PURCHASE_PRICE',
      labelPrefix: '订货',
      parameterPrefix: 'merchant',
      extraCardRows: [quantityAmountRow, createReceiptStateCardRow('danger')],
      extraSearchValues: { supplierId, supplierName },
      allowsMultiple: true,
      chosen,
      emptyMessage: '请选择订货单据',
      fieldsToMatch: ['merchantId', 'warehouseId', 'supplierId'],
      mismatchMessage: '请选择相同机构，仓库，供应商的单据',
    })
  },
  loadContentFromSourceDocuments: orders =>
    loadReceiptContentFromOrders(orders, { paymentRule: 'nextMonth' }, ({ price }) => ({ oldPrice: price })),
})
