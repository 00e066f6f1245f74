import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('会员价调整单', 'PRICE_VIP_PRICE')
