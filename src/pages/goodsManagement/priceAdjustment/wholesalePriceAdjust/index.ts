import { priceList } from '../price-list'

export default priceList('批发价调整单', 'PRICE_WHOLESALE_PRICE')
