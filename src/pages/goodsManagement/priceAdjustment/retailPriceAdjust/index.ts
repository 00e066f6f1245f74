import { createPriceAdjustmentList, syncButtonOptions } from '../price-list'

export default createPriceAdjustmentList('零售价调整单', 'PRICE_SALE_PRICE', syncButtonOptions)
