import { createCountTotal, type ListKind } from '@/documents/list/list-kind'
import { createQuantityAmountCardRow } from '@/lists/card-rows'
import {
  createProgressRow,
  followUpNumberRows,
  incomingTransferSearchFields,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  transferStates,
} from '../transfer-list'

export default {
  title: '调拨申请单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'APPLY' },
  fields: incomingTransferSearchFields,
  states: transferStates,
  rows: [
    ...followUpNumberRows,
    receivingStoreRow,
    sendingStoreRow,
    createProgressRow('deliveryState'),
    createQuantityAmountCardRow(),
    processedByRow,
  ],
  totals: [createCountTotal()],
} satisfies ListKind
