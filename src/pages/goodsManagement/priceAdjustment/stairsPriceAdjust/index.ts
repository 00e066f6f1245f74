import { priceList } from '../price-list'

export default priceList('阶梯价调整单', 'PRICE_LADDER_PRICE')
