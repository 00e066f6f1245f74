import { isId } from '@/common/ids'
import { keyOf } from '@/common/voucher'
import { countTotal, deleteButton, type ListKind, type RowButton, viewButton } from '@/documents/list/list-kind'
import { countAndAmount } from '@/lists/card-rows'
import {
  bySender,
  delivery,
  deliveryEditors,
  followers,
  handled,
  into,
  outOf,
  progress,
  states,
} from '../transfer-list'

/** Opens the delivery for an application, or a new one if there is none yet. An application can only have one delivery. */
const deliver: RowButton['run'] = (page, { id, no, deliverVoucherId }) =>
  isId(deliverVoucherId)
    ? page.openBeside(delivery, String(deliverVoucherId))
    : page.openBeside(delivery, '', { applyVoucherId: id, applyVoucherNo: no })

export default {
  title: '调拨申请处理单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  creates: null,
  filters: { type: 'DELIVERY', state: 'AUDIT' },
  fields: bySender(),
  states,
  stateHint: null,
  rows: [...followers, outOf, into, progress('deliveryState'), countAndAmount(), handled],
  totals: [countTotal()],
  buttons: [
    viewButton,
    {
      text: '处理',
      code: 'update',
      shown: ({ state, deliveryState }) => keyOf(state) === 'AUDIT' && keyOf(deliveryState) !== 'DELIVERY',
      run: deliver,
    },
    deleteButton,
  ],
  // drafts of deliveries are also listed here, because users who process applications may not have access to the list of deliveries
  editors: deliveryEditors,
} satisfies ListKind
