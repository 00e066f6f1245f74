import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('积分兑换调整单', 'POINT_PRICE')
