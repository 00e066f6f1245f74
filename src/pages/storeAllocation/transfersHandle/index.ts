import { isIdSet } from '@/common/ids'
import { getEnumKey } from '@/common/voucher'
import { countTotal, deleteButton, type ListKind, type RowButton, viewButton } from '@/documents/list/list-kind'
import { countAndAmountRow } from '@/lists/card-rows'
import {
  createProgressRow,
  createSenderFirstFields,
  deliveryEditorPath,
  deliveryEditors,
  followUpRows,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  states,
} from '../transfer-list'

/** Opens the delivery for an application, or creates it if there is none yet. An application can only have one delivery. */
const openDelivery: RowButton['run'] = (page, { id, no, deliverVoucherId }) =>
  isIdSet(deliverVoucherId)
    ? page.openBeside(deliveryEditorPath, String(deliverVoucherId))
    : page.openBeside(deliveryEditorPath, '', { applyVoucherId: id, applyVoucherNo: no })

export default {
  title: '调拨申请处理单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  creates: null,
  filters: { type: 'DELIVERY', state: 'AUDIT' },
  fields: createSenderFirstFields(),
  states,
  stateHint: null,
  rows: [
    ...followUpRows,
    sendingStoreRow,
    receivingStoreRow,
    createProgressRow('deliveryState'),
    countAndAmountRow(),
    processedByRow,
  ],
  totals: [countTotal()],
  buttons: [
    viewButton,
    {
      text: '处理',
      code: 'update',
      isShown: ({ state, deliveryState }) => getEnumKey(state) === 'AUDIT' && getEnumKey(deliveryState) !== 'DELIVERY',
      run: openDelivery,
    },
    deleteButton,
  ],
  // drafts of deliveries are also listed here, because users who process applications may not have access to the list of deliveries
  editors: deliveryEditors,
} satisfies ListKind
