import { createStockListDefinition } from '../stock-list'

export default createStockListDefinition({ title: '报损出库单', voucherType: 'SL_BAO_SUN_OUT', labelPrefix: '报损' })
