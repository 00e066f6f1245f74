import { countFormat, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { countAndAmountRow, isApproved } from '@/lists/card-rows'
import {
  followUpRows,
  processedByRow,
  receiverFirstFields,
  receivingStoreRow,
  sendingStoreRow,
  states,
} from '../transfer-list'

export default {
  title: '调拨验收单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  creates: null,
  filters: { type: 'CONFIRM' },
  fields: receiverFirstFields,
  states,
  rows: [
    ...followUpRows,
    receivingStoreRow,
    sendingStoreRow,
    countAndAmountRow(),
    countAndAmountRow('验收数量金额', 'confirmCount', 'confirmAmount'),
    processedByRow,
  ],
  totals: [{ label: '数量合计', key: 'confirmCount', show: countFormat }],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '验收',
      // a delivery can only be accepted once its sender has approved it, but a saved acceptance can always be completed
      isShown: row => getEnumKey(row.confirmState) === 'NO' && (isApproved(row) || toNumber(row.confirmCount) > 0),
    },
    deleteButton,
  ],
} satisfies ListKind
