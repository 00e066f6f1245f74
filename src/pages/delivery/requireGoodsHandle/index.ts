import { keyOf } from '@/common/voucher'
import type { CardRow, Word } from '@/lists/card-rows'
import { handlingList } from '../handling-list'

const progress: Record<string, Word> = {
  NO: { text: '未分拣', tone: 'faint' },
  PICKING: { text: '正在分拣', tone: 'warning' },
  FINISH: { text: '分拣完成', tone: 'good' },
  STORE_OUT: { text: '出库完成', tone: 'good' },
}

/** Who picks the goods, and how far he has come. */
const picking: CardRow = {
  label: '分拣状态',
  words({ purchaseName = '', handleState }) {
    const { text = '', tone = 'faint' } = progress[keyOf(handleState)] ?? {}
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
