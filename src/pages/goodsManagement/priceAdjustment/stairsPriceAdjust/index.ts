import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('阶梯价调整单', 'PRICE_LADDER_PRICE')
