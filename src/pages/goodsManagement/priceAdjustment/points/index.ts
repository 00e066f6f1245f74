import { priceList } from '../price-list'

export default priceList('积分兑换调整单', 'POINT_PRICE')
