import type { ListKind } from '@/documents/list/list-kind'
import { createOptionField } from '@/select-model/search-fields'
import { createDirectTransferListDefaults, statesWithoutReview } from '../direct-list'

const list = createDirectTransferListDefaults('直退')

export default {
  ...list,
  voucherType: 'SL_DIRECT_REFUND',
  fields: [...list.fields, createOptionField('单据状态', statesWithoutReview, { isHiddenWhenCollapsed: false })],
  hasStateField: false,
} satisfies ListKind
