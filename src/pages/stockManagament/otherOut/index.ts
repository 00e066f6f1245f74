import { createStockList } from '../stock-list'

export default createStockList({ title: '其他出库单', voucherType: 'SL_OTHER_OUT', labelPrefix: '出库' })
