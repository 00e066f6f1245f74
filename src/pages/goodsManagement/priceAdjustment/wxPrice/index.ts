import { money } from '@/common/number-format'
import { createPriceAdjustmentList } from '../price-list'

export default createPriceAdjustmentList('商城价调整单', 'PRICE_WX_PRICE', {
  totals: [
    { label: '数量合计', key: 'count', format: count => money(count) },
    { label: '金额合计', key: 'amount', format: amount => money(amount) },
  ],
})
