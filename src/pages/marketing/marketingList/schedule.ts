import { definePicker } from '@/select-model/picker'

/** A span of time for which the head office plans promotions. */
export interface Schedule {
  id: string
  name: string
}

export const SCHEDULES = 'marketing/promotionSchedules'

/** Those that haven't begun: a promotion can still be put into them. */
export const SelectSchedule = definePicker((_: object) => ({
  title: '活动档期',
  url: SCHEDULES,
  whole: true,
  query: () => ({ pageNumber: 1, pageSize: 100, state: 'NOAUDIT' }),
  text: (row: Schedule) => ({ head: row.name }),
}))
