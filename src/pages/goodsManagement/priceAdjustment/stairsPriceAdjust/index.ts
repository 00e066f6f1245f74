import { createPriceList } from '../price-list'

export default createPriceList('阶梯价调整单', 'PRICE_LADDER_PRICE')
