import type { ListKind } from '@/documents/list/list-kind'

/** A sale that is made from a mall order; those that were made stand in the list of all sales. */
export default {
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  priceKind: null,
  fields: [],
  rows: [],
} satisfies ListKind
