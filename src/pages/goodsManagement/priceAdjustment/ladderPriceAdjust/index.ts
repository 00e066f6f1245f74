import { createPriceList } from '../price-list'

export default { ...createPriceList('商品集合价调整单', ''), voucherType: 'SL_LADDER_GROUP_ADJUST_PRICE' }
