import type { ListKind } from '@/documents/list/list-kind'

export default { title: '满减', priceKind: null, fields: [], rows: [] } satisfies ListKind
