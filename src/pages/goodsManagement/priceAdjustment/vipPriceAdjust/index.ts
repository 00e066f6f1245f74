import { priceList } from '../price-list'

export default priceList('会员价调整单', 'PRICE_VIP_PRICE')
