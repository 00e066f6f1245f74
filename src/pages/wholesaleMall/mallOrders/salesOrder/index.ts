import type { ListKind } from '@/documents/list/list-kind'

/** Sales that are created from mall orders. They have no list of their own, because the list of wholesale sales contains them. */
export default {
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  priceKind: null,
  fields: [],
  rows: [],
} satisfies ListKind
