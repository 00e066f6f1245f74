import type { ListKind } from '@/documents/list/document-list'

export default { title: '直接特价', priceKind: null, fields: [], rows: [] } satisfies ListKind
