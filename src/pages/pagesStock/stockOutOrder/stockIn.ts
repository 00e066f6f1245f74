import type { GoodsLine } from '@/common/voucher'
import { createSourceDocumentsRow, openSourceDocumentPicker } from '@/documents/editor/source-documents'
import { getSourceReceipts, loadReturnContentFromReceipt } from '@/documents/editor/supplier-sources'
import { createDateCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'

/**
 * Returns the fields that change when a line is copied from the goods receipt to the return. Free items and base units are cleared, because
 * a return has only one quantity.
 */
const getFieldsForReturnLine = ({ count }: GoodsLine) => ({ saleCount: count, giftCount: 0, totalCount: undefined })

/**
 * The header row for the goods receipt whose products are returned. Choosing a receipt sets organisation, warehouse, supplier and lines, at
 * first with the full quantities.
 */
export const receiptRow = createSourceDocumentsRow({
  label: '入库单',
  field: 'storeInVoucherNo',
  getSources: getSourceReceipts,
  chooseSourceDocuments: ({ form }) =>
    openSourceDocumentPicker(form, {
      voucherType: 'SL_STORE_IN',
      priceKind: 'PURCHASE_PRICE',
      labelPrefix: '入库',
      parameterPrefix: 'org',
      extraCardRows: [createDateCardRow('入库日期'), createQuantityAmountCardRow()],
      chosen: getSourceReceipts(form),
      emptyMessage: '请选择入库单据',
    }),
  loadContentFromSourceDocuments: ([receipt]) =>
    loadReturnContentFromReceipt(receipt, 'SL_STORE_IN', { paymentRule: 'nextMonth' }, getFieldsForReturnLine),
})
