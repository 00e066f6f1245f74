import { keyOf } from '@/common/voucher'
import type { CardRow, Word } from '@/lists/card-rows'

/** How far the goods that stores ask for have been picked. */
export const pickingProgress: Readonly<Record<string, Word>> = {
  NO: { text: '未分拣', tone: 'faint' },
  PICKING: { text: '正在分拣', tone: 'warning' },
  FINISH: { text: '分拣完成', tone: 'good' },
  STORE_OUT: { text: '出库完成', tone: 'good' },
}

/** Who picks the goods of a store's request, and how far he has come. */
export const picking: CardRow = {
  label: '分拣状态',
  words({ purchaseName = '', handleState }) {
    const { text = '', tone = 'faint' } = pickingProgress[keyOf(handleState)] ?? {}
    return [purchaseName || text ? { text: `${purchaseName ?? ''}（${text}）`, tone } : undefined]
  },
}
