import type { ListKind } from '@/documents/list/list-kind'

/**
 * The title and the document type for the editor that creates sales from mall orders. There is no list with this definition, because the
 * list of wholesale sales contains these sales.
 */
export default {
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  priceKind: null,
  fields: [],
  rows: [],
} satisfies ListKind
