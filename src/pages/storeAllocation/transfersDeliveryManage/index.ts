import { keyOf } from '@/common/voucher'
import { countTotal, deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { countAndAmount } from '@/lists/card-rows'
import { bySender, deliveryEditors, followers, handled, into, outOf, progress, states } from '../transfer-list'

export default {
  title: '调拨配送单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  fields: bySender('inWarehouse'),
  states,
  rows: [
    ...followers,
    into,
    outOf,
    progress('confirmState'),
    countAndAmount('申请数量金额', 'applyCount', 'applyAmount'),
    countAndAmount('配送数量金额'),
    handled,
  ],
  totals: [countTotal()],
  buttons: [
    viewButton,
    editButton,
    {
      text: '复审',
      code: 'check',
      shown: row => keyOf(row.confirmState) === 'RECHECK',
      run: (page, { id }) => page.openBeside('add', id, { confirm: 'true' }),
    },
    deleteButton,
  ],
  editors: deliveryEditors,
} satisfies ListKind
