import type { ListKind } from '@/documents/list/document-list'

export default { title: '直接折扣', priceKind: null, fields: [], rows: [] } satisfies ListKind
