import type { ListKind } from '@/documents/list/list-kind'
import { createStoreRequestListDefaults } from '../request-list'

export default {
  ...createStoreRequestListDefaults('退货'),
  title: '门店退货单',
  screenTitle: '门店退货单管理',
  voucherType: 'SL_REFUND_APPLY',
} satisfies ListKind
