import type { GoodsLine } from '@/common/voucher'
import { pickSources, sources } from '@/documents/editor/source-documents'
import { fromReceipt, receiptOf } from '@/documents/editor/supplier-sources'
import { countAndAmount, day } from '@/lists/card-rows'

/**
 * Returns the fields that a returned line doesn't copy from the receipt. Free items and small units are cleared: the screen doesn't show
 * them.
 */
const returned = ({ count }: GoodsLine) => ({ saleCount: count, giftCount: 0, totalCount: undefined })

/** The header row for the receipt whose products are returned. Choosing one sets organisation, warehouse, supplier and lines. */
export const stockIn = sources({
  label: '入库单',
  field: 'storeInVoucherNo',
  chosen: receiptOf,
  choose: ({ form }) =>
    pickSources(form, {
      voucherType: 'SL_STORE_IN',
      priceKind: 'PURCHASE_PRICE',
      word: '入库',
      organisation: 'org',
      rows: [day('入库日期'), countAndAmount()],
      chosen: receiptOf(form),
      none: '请选择入库单据',
    }),
  take: ([receipt]) => fromReceipt(receipt, 'SL_STORE_IN', { pays: 'nextMonth' }, returned),
})
