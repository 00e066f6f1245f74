import { createHandlingList } from '../handling-list'

export default createHandlingList({
  word: '退货',
  voucherType: 'SL_REFUND_APPLY',
  requestPath: '/pages/pagesDistribut/backRequireGood/add',
  answerPath: '/pages/pagesDistribut/backDistributionOrders/add',
})
