import { countFormat, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { createQuantityAmountCardRow, isApproved } from '@/lists/card-rows'
import {
  followUpNumberRows,
  incomingTransferSearchFields,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  transferStates,
} from '../transfer-list'

export default {
  title: '调拨验收单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  createPermission: null,
  filters: { type: 'CONFIRM' },
  fields: incomingTransferSearchFields,
  states: transferStates,
  rows: [
    ...followUpNumberRows,
    receivingStoreRow,
    sendingStoreRow,
    createQuantityAmountCardRow(),
    createQuantityAmountCardRow('验收数量金额', 'confirmCount', 'confirmAmount'),
    processedByRow,
  ],
  totals: [{ label: '数量合计', key: 'confirmCount', format: countFormat }],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '验收',
      // a delivery can't be accepted until its sender has approved it, but a saved acceptance can always be completed
      isShown: row => {
        const hasSavedAcceptance = toNumber(row.confirmCount) > 0
        return getEnumKey(row.confirmState) === 'NO' && (isApproved(row) || hasSavedAcceptance)
      },
    },
    deleteButton,
  ],
} satisfies ListKind
