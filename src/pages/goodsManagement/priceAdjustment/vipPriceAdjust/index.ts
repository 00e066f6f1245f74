import { createPriceList } from '../price-list'

export default createPriceList('会员价调整单', 'PRICE_VIP_PRICE')
