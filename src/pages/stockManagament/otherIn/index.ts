import { createStockListDefinition } from '../stock-list'

export default createStockListDefinition({ title: '其他入库单', voucherType: 'SL_OTHER_IN', labelPrefix: '入库' })
