import { pickingStateRow } from '../picking-progress'
import { createStoreRequestList } from '../store-request-list'

export default createStoreRequestList({
  actionName: '要货',
  voucherType: 'SL_REQUIRE_APPLY',
  requestEditorPath: '/pages/pagesDistribut/LSrequireGood/add',
  answerEditorPath: '/pages/pagesDistribut/distributionOrders/add',
  rows: [pickingStateRow],
  processingField: 'hasPickVoucher',
})
