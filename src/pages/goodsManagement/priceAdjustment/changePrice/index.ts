import { createPriceAdjustmentList, syncButtonOptions } from '../price-list'

export default createPriceAdjustmentList('综合价调整单', 'PRICE_ALL', syncButtonOptions)
