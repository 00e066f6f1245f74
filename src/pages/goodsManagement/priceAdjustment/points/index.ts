import { createPriceList } from '../price-list'

export default createPriceList('积分兑换调整单', 'POINT_PRICE')
