import type { ListKind } from '@/documents/list/list-kind'
import { optionField } from '@/select-model/search-fields'
import { createDirectTransferList, states } from '../direct-list'

const list = createDirectTransferList('直退')

export default {
  ...list,
  voucherType: 'SL_DIRECT_REFUND',
  fields: [...list.fields, optionField('单据状态', states, { folded: false })],
  stateHint: null,
} satisfies ListKind
