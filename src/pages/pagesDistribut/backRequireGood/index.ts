import type { ListKind } from '@/documents/list/list-kind'
import { requestList } from '../request-list'

export default {
  ...requestList('退货'),
  title: '门店退货单',
  heading: '门店退货单管理',
  voucherType: 'SL_REFUND_APPLY',
} satisfies ListKind
