import { stockList } from '../stock-list'

export default stockList({ title: '报损出库单', voucherType: 'SL_BAO_SUN_OUT', word: '报损' })
