import type { ListKind } from '@/documents/list/list-kind'
import { createStoreRequestListDefaults } from '../request-list'

export default {
  ...createStoreRequestListDefaults('要货'),
  title: '门店要货单',
  voucherType: 'SL_REQUIRE_APPLY',
  filters: { type: 'REQUIRE' },
} satisfies ListKind
