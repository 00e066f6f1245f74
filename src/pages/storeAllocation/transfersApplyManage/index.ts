import { countTotal, type ListKind } from '@/documents/list/list-kind'
import { countAndAmountRow } from '@/lists/card-rows'
import {
  createProgressRow,
  followUpRows,
  processedByRow,
  receiverFirstFields,
  receivingStoreRow,
  sendingStoreRow,
  states,
} from '../transfer-list'

export default {
  title: '调拨申请单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'APPLY' },
  fields: receiverFirstFields,
  states,
  rows: [
    ...followUpRows,
    receivingStoreRow,
    sendingStoreRow,
    createProgressRow('deliveryState'),
    countAndAmountRow(),
    processedByRow,
  ],
  totals: [countTotal()],
} satisfies ListKind
