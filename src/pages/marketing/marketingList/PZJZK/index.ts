import type { ListKind } from '@/documents/list/list-kind'

export default { title: '直接折扣', priceKind: null, fields: [], rows: [] } satisfies ListKind
