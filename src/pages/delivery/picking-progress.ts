import { getEnumKey } from '@/common/voucher'
import type { CardRow, ColouredWord } from '@/lists/card-rows'

/** The labels for the state of picking, in sorting tasks and in the requests of stores. */
export const pickingStateWords: Readonly<Record<string, ColouredWord>> = {
  NO: { text: '未分拣', tone: 'faint' },
  PICKING: { text: '正在分拣', tone: 'warning' },
  FINISH: { text: '分拣完成', tone: 'good' },
  STORE_OUT: { text: '出库完成', tone: 'good' },
}

/** Shows who picks the products of a store's request, and the state of that work. */
export const pickingStateRow: CardRow = {
  label: '分拣状态',
  words({ purchaseName = '', handleState }) {
    const { text = '', tone = 'faint' } = pickingStateWords[getEnumKey(handleState)] ?? {}
    return [purchaseName || text ? { text: `${purchaseName ?? ''}（${text}）`, tone } : undefined]
  },
}
