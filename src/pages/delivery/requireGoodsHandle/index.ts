import { createHandlingList } from '../handling-list'
import { pickingRow } from '../picking-progress'

export default createHandlingList({
  word: '要货',
  voucherType: 'SL_REQUIRE_APPLY',
  requestPath: '/pages/pagesDistribut/LSrequireGood/add',
  answerPath: '/pages/pagesDistribut/distributionOrders/add',
  rows: [pickingRow],
  processingField: 'hasPickVoucher',
})
