import { createStoreRequestList } from '../store-request-list'

export default createStoreRequestList({
  actionName: '退货',
  voucherType: 'SL_REFUND_APPLY',
  requestPath: '/pages/pagesDistribut/backRequireGood/add',
  answerPath: '/pages/pagesDistribut/backDistributionOrders/add',
})
