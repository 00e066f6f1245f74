import { createStockList } from '../stock-list'

export default createStockList({ title: '领用出库单', voucherType: 'SL_LING_YONG_OUT', labelPrefix: '领用' })
