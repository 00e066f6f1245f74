import { priceList, withSync } from '../price-list'

export default priceList('零售价调整单', 'PRICE_SALE_PRICE', withSync)
