import { isIdSet } from '@/common/ids'
import { getEnumKey } from '@/common/voucher'
import { createCountTotal, deleteButton, type ListKind, type RowButton, viewButton } from '@/documents/list/list-kind'
import { createQuantityAmountCardRow } from '@/lists/card-rows'
import {
  createOutgoingTransferSearchFields,
  createProgressRow,
  deliveryEditorPath,
  deliveryEditorPermissions,
  followUpNumberRows,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  transferStates,
} from '../transfer-list'

/** Opens the delivery for a transfer application, or creates it if there is none yet. There can't be more than one. */
const openDeliveryForTransferApplication: RowButton['run'] = (page, { id, no, deliverVoucherId }) => {
  if (isIdSet(deliverVoucherId)) return page.openScreen(deliveryEditorPath, String(deliverVoucherId))
  return page.openScreen(deliveryEditorPath, '', { applyVoucherId: id, applyVoucherNo: no })
}

export default {
  title: '调拨申请处理单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  createPermission: null,
  filters: { type: 'DELIVERY', state: 'AUDIT' },
  fields: createOutgoingTransferSearchFields(),
  states: transferStates,
  hasStateField: false,
  rows: [
    ...followUpNumberRows,
    sendingStoreRow,
    receivingStoreRow,
    createProgressRow('deliveryState'),
    createQuantityAmountCardRow(),
    processedByRow,
  ],
  totals: [createCountTotal()],
  buttons: [
    viewButton,
    {
      text: '处理',
      permission: 'update',
      isShown: ({ state, deliveryState }) => getEnumKey(state) === 'AUDIT' && getEnumKey(deliveryState) !== 'DELIVERY',
      run: openDeliveryForTransferApplication,
    },
    deleteButton,
  ],
  // also list the drafts of deliveries here: users who process transfer applications may have no permission for the list of deliveries
  draftEditors: deliveryEditorPermissions,
} satisfies ListKind
