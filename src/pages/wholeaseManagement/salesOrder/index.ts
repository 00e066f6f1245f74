import { createWholesaleListDefinition } from '../wholesale-list'

export default createWholesaleListDefinition({
  title: '批发销售单',
  voucherType: 'SL_WHOLESALE_SALE',
  documentWord: '销售',
  totalLabels: { count: '数量', amount: '金额' },
})
