import type { ListKind } from '@/documents/list/list-kind'
import { createDirectTransferListDefaults } from '../direct-list'

const list = createDirectTransferListDefaults('直配')

export default {
  ...list,
  voucherType: 'SL_DIRECT_DELIVERY',
  // the field for the distribution centre is shown even if the search panel is collapsed
  fields: list.fields.map(field => (field.idKey === 'centreId' ? { ...field, isHiddenWhenCollapsed: false } : field)),
} satisfies ListKind
