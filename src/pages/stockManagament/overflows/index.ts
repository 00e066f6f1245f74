import { stockList } from '../stock-list'

export default stockList({ title: '报溢入库单', voucherType: 'SL_BAO_YI_IN', word: '报溢' })
