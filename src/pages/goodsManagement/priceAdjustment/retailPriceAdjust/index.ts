import { createPriceList, withSyncButton } from '../price-list'

export default createPriceList('零售价调整单', 'PRICE_SALE_PRICE', withSyncButton)
