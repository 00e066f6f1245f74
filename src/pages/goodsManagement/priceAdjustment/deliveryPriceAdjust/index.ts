import { priceList } from '../price-list'

export default priceList('配送价调整单', 'PRICE_DELIVERY_PRICE')
