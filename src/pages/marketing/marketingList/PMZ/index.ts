import type { ListKind } from '@/documents/list/document-list'

export default { title: '满折', priceKind: null, fields: [], rows: [] } satisfies ListKind
