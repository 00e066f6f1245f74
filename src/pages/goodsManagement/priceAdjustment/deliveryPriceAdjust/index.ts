import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('配送价调整单', 'PRICE_DELIVERY_PRICE')
