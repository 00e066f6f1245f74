import type { ListKind } from '@/documents/list/list-kind'

/**
 * The title and document type for the editor that creates sales from mall orders. These sales appear in the list of wholesale sales, so
 * they have no list of their own.
 */
export default {
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  priceKind: null,
  fields: [],
  rows: [],
} satisfies ListKind
