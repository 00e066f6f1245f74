import { createPriceList, withSyncButton } from '../price-list'

export default createPriceList('综合价调整单', 'PRICE_ALL', withSyncButton)
