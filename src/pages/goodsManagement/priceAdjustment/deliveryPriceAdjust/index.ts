import { createPriceList } from '../price-list'

export default createPriceList('配送价调整单', 'PRICE_DELIVERY_PRICE')
