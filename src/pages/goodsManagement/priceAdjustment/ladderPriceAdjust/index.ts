import { priceList } from '../price-list'

export default { ...priceList('商品集合价调整单', ''), voucherType: 'SL_LADDER_GROUP_ADJUST_PRICE' }
