import type { ListKind } from '@/documents/list/document-list'

export default { title: '满减', priceKind: null, fields: [], rows: [] } satisfies ListKind
