import type { GoodsLine } from '@/common/voucher'
import { pickSources, sources } from '@/documents/editor/source-documents'
import { fromReceipt, receiptOf } from '@/documents/editor/supplier-sources'
import { countAndAmount, day } from '@/lists/card-rows'

/** What goes back is one quantity, as the screen tells it: gifts, and what came in small units, are the receipt's own. */
const returned = ({ count }: GoodsLine) => ({ saleCount: count, giftCount: 0, totalCount: undefined })

/** The receipt whose goods go back, at first all of them: it brings organisation, warehouse, supplier and goods. */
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
