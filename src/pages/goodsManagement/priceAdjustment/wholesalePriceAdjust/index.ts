import { createPriceList } from '../price-list'

export default createPriceList('批发价调整单', 'PRICE_WHOLESALE_PRICE')
