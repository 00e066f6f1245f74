import { getEnumKey } from '@/common/voucher'
import type { DocumentCardRow, StatusLabel } from '@/lists/card-rows'

/** The labels for the picking states of sorting tasks and store requests. */
export const pickingStateWords: Readonly<Record<string, StatusLabel>> = {
  NO: { text: '未分拣', tone: 'faint' },
  PICKING: { text: '正在分拣', tone: 'warning' },
  FINISH: { text: '分拣完成', tone: 'good' },
  STORE_OUT: { text: '出库完成', tone: 'good' },
}

/** Shows who picks the products for a store request, and whether the picking has started or finished. */
export const pickingStateRow: DocumentCardRow = {
  label: '分拣状态',
  getStatusLabels({ purchaseName = '', handleState }) {
    const { text = '', tone = 'faint' } = pickingStateWords[getEnumKey(handleState)] ?? {}
    return [purchaseName || text ? { text: `${purchaseName ?? ''}（${text}）`, tone } : undefined]
  },
}
