import { priceList, withSync } from '../price-list'

export default priceList('综合价调整单', 'PRICE_ALL', withSync)
