import type { Word } from '@/lists/card-rows'

/** How far the goods that stores ask for have been picked. */
export const pickingProgress: Readonly<Record<string, Word>> = {
  NO: { text: '未分拣', tone: 'faint' },
  PICKING: { text: '正在分拣', tone: 'warning' },
  FINISH: { text: '分拣完成', tone: 'good' },
  STORE_OUT: { text: '出库完成', tone: 'good' },
}
