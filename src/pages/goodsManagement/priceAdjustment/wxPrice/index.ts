import { money } from '@/common/number-format'
import { createPriceList } from '../price-list'

export default createPriceList('商城价调整单', 'PRICE_WX_PRICE', {
  totals: [
    { label: '数量合计', key: 'count', show: count => money(count) },
    { label: '金额合计', key: 'amount', show: amount => money(amount) },
  ],
})
