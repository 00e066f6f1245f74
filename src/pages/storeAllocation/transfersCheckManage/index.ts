import { countFormat, toNumber } from '@/common/number-format'
import { keyOf } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { countAndAmount, isApproved } from '@/lists/card-rows'
import { byReceiver, followers, handled, into, outOf, states } from '../transfer-list'

export default {
  title: '调拨验收单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  creates: null,
  filters: { type: 'CONFIRM' },
  fields: byReceiver,
  states,
  rows: [
    ...followers,
    into,
    outOf,
    countAndAmount(),
    countAndAmount('验收数量金额', 'confirmCount', 'confirmAmount'),
    handled,
  ],
  totals: [{ label: '数量合计', key: 'confirmCount', show: countFormat }],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '验收',
      // a delivery can't arrive before its sender has approved it, but an acceptance that has been saved can always be completed
      shown: row => keyOf(row.confirmState) === 'NO' && (isApproved(row) || toNumber(row.confirmCount) > 0),
    },
    deleteButton,
  ],
} satisfies ListKind
