import { handlingList } from '../handling-list'

export default handlingList({
  word: '退货',
  voucherType: 'SL_REFUND_APPLY',
  request: '/pages/pagesDistribut/backRequireGood/add',
  answer: '/pages/pagesDistribut/backDistributionOrders/add',
})
