import { priceList } from '../price-list'

export default priceList('进货价调整单', 'PRICE_PURCHASE_PRICE')
