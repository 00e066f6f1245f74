import type { GoodsLine } from '@/common/voucher'
import { pickSources, sourceDocumentsRow } from '@/documents/editor/source-documents'
import { createChangeFromReceipt, getReturnedReceipts } from '@/documents/editor/supplier-sources'
import { countAndAmountRow, dateRow } from '@/lists/card-rows'

/**
 * Returns the fields in which the line of a return differs from that of the receipt. Free items and small units are cleared, because a
 * return has only one quantity.
 */
const getReturnFields = ({ count }: GoodsLine) => ({ saleCount: count, giftCount: 0, totalCount: undefined })

/**
 * The header row for the receipt whose products are returned. Choosing a receipt sets organisation, warehouse, supplier and lines, at first
 * with the full quantities.
 */
export const receiptRow = sourceDocumentsRow({
  label: '入库单',
  field: 'storeInVoucherNo',
  getSources: getReturnedReceipts,
  chooseSources: ({ form }) =>
    pickSources(form, {
      voucherType: 'SL_STORE_IN',
      priceKind: 'PURCHASE_PRICE',
      word: '入库',
      organisation: 'org',
      rows: [dateRow('入库日期'), countAndAmountRow()],
      chosen: getReturnedReceipts(form),
      none: '请选择入库单据',
    }),
  loadFromSources: ([receipt]) =>
    createChangeFromReceipt(receipt, 'SL_STORE_IN', { paymentRule: 'nextMonth' }, getReturnFields),
})
