import { createStockListDefinition } from '../stock-list'

export default createStockListDefinition({ title: '领用出库单', voucherType: 'SL_LING_YONG_OUT', labelPrefix: '领用' })
