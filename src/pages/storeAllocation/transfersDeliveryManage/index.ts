import { getEnumKey } from '@/common/voucher'
import { createCountTotal, deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { createQuantityAmountCardRow } from '@/lists/card-rows'
import {
  createOutgoingTransferSearchFields,
  createProgressRow,
  deliveryEditorPermissions,
  followUpNumberRows,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  transferStates,
} from '../transfer-list'

export default {
  title: '调拨配送单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  fields: createOutgoingTransferSearchFields('inWarehouse'),
  states: transferStates,
  rows: [
    ...followUpNumberRows,
    receivingStoreRow,
    sendingStoreRow,
    createProgressRow('confirmState'),
    createQuantityAmountCardRow('申请数量金额', 'applyCount', 'applyAmount'),
    createQuantityAmountCardRow('配送数量金额'),
    processedByRow,
  ],
  totals: [createCountTotal()],
  buttons: [
    viewButton,
    editButton,
    {
      text: '复审',
      permission: 'check',
      isShown: row => getEnumKey(row.confirmState) === 'RECHECK',
      run: (page, { id }) => page.openScreen('add', id, { confirm: 'true' }),
    },
    deleteButton,
  ],
  draftEditors: deliveryEditorPermissions,
} satisfies ListKind
