import { createStoreRequestList } from '../store-request-list'

export default createStoreRequestList({
  actionName: '退货',
  voucherType: 'SL_REFUND_APPLY',
  requestEditorPath: '/pages/pagesDistribut/backRequireGood/add',
  answerEditorPath: '/pages/pagesDistribut/backDistributionOrders/add',
})
