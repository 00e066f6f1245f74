import type { ListKind } from '@/documents/list/list-kind'

export default { title: '满折', priceKind: null, fields: [], rows: [] } satisfies ListKind
