import { countTotal, type ListKind } from '@/documents/list/list-kind'
import { countAndAmount } from '@/lists/card-rows'
import { byReceiver, followers, handled, into, outOf, progress, states } from '../transfer-list'

export default {
  title: '调拨申请单',
  voucherType: 'SL_BRANCH_TRANSFER_APPLY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'APPLY' },
  fields: byReceiver,
  states,
  rows: [...followers, into, outOf, progress('deliveryState'), countAndAmount(), handled],
  totals: [countTotal()],
} satisfies ListKind
