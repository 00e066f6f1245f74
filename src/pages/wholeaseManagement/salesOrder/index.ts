import { createWholesaleList } from '../wholesale-list'

export default createWholesaleList({
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  documentWord: '销售',
  totalLabels: ['数量', '金额'],
})
