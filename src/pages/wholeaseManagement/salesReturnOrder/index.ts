import { createWholesaleListDefinition } from '../wholesale-list'

export default createWholesaleListDefinition({
  title: '批发退货单',
  voucherType: 'SL_WHOLESALE_REFUND',
  documentWord: '退货',
})
