import { handlingList } from '../handling-list'
import { picking } from '../picking-progress'

export default handlingList({
  word: '要货',
  voucherType: 'SL_REQUIRE_APPLY',
  request: '/pages/pagesDistribut/LSrequireGood/add',
  answer: '/pages/pagesDistribut/distributionOrders/add',
  rows: [picking],
  taken: 'hasPickVoucher',
})
