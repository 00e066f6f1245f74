import { createStockListDefinition } from '../stock-list'

export default createStockListDefinition({ title: '报溢入库单', voucherType: 'SL_BAO_YI_IN', labelPrefix: '报溢' })
