import { wholesaleList } from '../wholesale-list'

export default wholesaleList({ title: '批发退货单', voucherType: 'SL_WHOLESALE_REFUND', word: '退货' })
