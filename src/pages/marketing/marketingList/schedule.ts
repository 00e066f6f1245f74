import { definePicker } from '@/select-model/picker'

/** A period for which the head office plans promotions, such as the Spring Festival. */
export interface Schedule {
  id: string
  name: string
}

export const SCHEDULES_PATH = 'marketing/promotionSchedules'

/** Lets the user choose a schedule. Only offers schedules that haven't started, because the others accept no more promotions. */
export const SelectSchedule = definePicker((_: object) => ({
  title: '活动档期',
  url: SCHEDULES_PATH,
  isUnpaged: true,
  createQuery: () => ({ pageNumber: 1, pageSize: 100, state: 'NOAUDIT' }),
  getRowContent: (row: Schedule) => ({ title: row.name }),
}))
