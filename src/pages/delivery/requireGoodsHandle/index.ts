import { keyOf } from '@/common/voucher'
import type { CardRow } from '@/lists/card-rows'
import { handlingList } from '../handling-list'
import { pickingProgress } from '../picking-progress'

/** Who picks the goods, and how far he has come. */
const picking: CardRow = {
  label: '分拣状态',
  words({ purchaseName = '', handleState }) {
    const { text = '', tone = 'faint' } = pickingProgress[keyOf(handleState)] ?? {}
    return [purchaseName || text ? { text: `${purchaseName ?? ''}（${text}）`, tone } : undefined]
  },
}

export default handlingList({
  word: '要货',
  voucherType: 'SL_REQUIRE_APPLY',
  request: '/pages/pagesDistribut/LSrequireGood/add',
  answer: '/pages/pagesDistribut/distributionOrders/add',
  rows: [picking],
  taken: 'hasPickVoucher',
})
