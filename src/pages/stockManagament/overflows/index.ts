import { createStockList } from '../stock-list'

export default createStockList({ title: '报溢入库单', voucherType: 'SL_BAO_YI_IN', labelPrefix: '报溢' })
