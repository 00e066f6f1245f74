import { getEnumKey } from '@/common/voucher'
import { countTotal, deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { countAndAmountRow } from '@/lists/card-rows'
import {
  createProgressRow,
  createSenderFirstFields,
  deliveryEditors,
  followUpRows,
  processedByRow,
  receivingStoreRow,
  sendingStoreRow,
  states,
} from '../transfer-list'

export default {
  title: '调拨配送单',
  voucherType: 'SL_BRANCH_TRANSFER_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  fields: createSenderFirstFields('inWarehouse'),
  states,
  rows: [
    ...followUpRows,
    receivingStoreRow,
    sendingStoreRow,
    createProgressRow('confirmState'),
    countAndAmountRow('申请数量金额', 'applyCount', 'applyAmount'),
    countAndAmountRow('配送数量金额'),
    processedByRow,
  ],
  totals: [countTotal()],
  buttons: [
    viewButton,
    editButton,
    {
      text: '复审',
      code: 'check',
      isShown: row => getEnumKey(row.confirmState) === 'RECHECK',
      run: (page, { id }) => page.openBeside('add', id, { confirm: 'true' }),
    },
    deleteButton,
  ],
  editors: deliveryEditors,
} satisfies ListKind
