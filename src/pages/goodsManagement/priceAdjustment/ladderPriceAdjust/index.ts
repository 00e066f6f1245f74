import { createPriceAdjustmentList } from '../price-list'

export default { ...createPriceAdjustmentList('商品集合价调整单', ''), voucherType: 'SL_LADDER_GROUP_ADJUST_PRICE' }
