import { createStoreRequestList } from '../handling-list'

export default createStoreRequestList({
  word: '退货',
  voucherType: 'SL_REFUND_APPLY',
  requestPath: '/pages/pagesDistribut/backRequireGood/add',
  answerPath: '/pages/pagesDistribut/backDistributionOrders/add',
})
