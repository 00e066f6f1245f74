import { createStockListDefinition } from '../stock-list'

export default createStockListDefinition({ title: '其他出库单', voucherType: 'SL_OTHER_OUT', labelPrefix: '出库' })
