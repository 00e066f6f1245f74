import type { ListKind } from '@/documents/list/list-kind'
import { createRequestListOptions } from '../request-list'

export default {
  ...createRequestListOptions('要货'),
  title: '门店要货单',
  voucherType: 'SL_REQUIRE_APPLY',
  filters: { type: 'REQUIRE' },
} satisfies ListKind
