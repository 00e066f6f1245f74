import { countFormat } from '@/common/number-format'
import { keyOf } from '@/common/voucher'
import { deleteButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { countAndAmount } from '@/lists/card-rows'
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
      text: '验收',
      code: 'update',
      shown: row => keyOf(row.confirmState) === 'NO',
      run: (page, row) => page.addInventory(row.id),
    },
    deleteButton,
  ],
} satisfies ListKind
