import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('批发价调整单', 'PRICE_WHOLESALE_PRICE')
