import { DateHelper, getToday } from './date-helper'

/** A date range. Both dates have the format "YYYY-MM-DD". */
export interface DateRange {
  start: string
  end: string
}

/** The date ranges that users can choose. A preset is an index in this list: 0 to 6 are relative to today, 7 is a custom range. */
export const timePresets = ['今天', '昨天', '前天', '近一周', '近一月', '近三月', '近半年', '自定义'] as const

export const NO_DATE_RANGE = -1
export const TODAY = 0
export const LAST_WEEK = 3
export const CUSTOM_RANGE = 7

/** Returns the date range of a preset. A custom range starts out as the range that was selected before. */
export function getPresetDateRange(
  preset: number,
  previousRange: DateRange = { start: getToday(), end: getToday() },
): DateRange {
  const getPastDate = (amount: number, unit: 'day' | 'month') => new DateHelper().subtract(amount, unit).format()
  switch (preset) {
    case 1:
    case 2:
      return { start: getPastDate(preset, 'day'), end: getPastDate(preset, 'day') }
    case LAST_WEEK:
      return { start: getPastDate(7, 'day'), end: getToday() }
    case 4:
      return { start: getPastDate(1, 'month'), end: getToday() }
    case 5:
      return { start: getPastDate(3, 'month'), end: getToday() }
    case 6:
      return { start: getPastDate(6, 'month'), end: getToday() }
    case CUSTOM_RANGE:
      return previousRange
    default:
      return { start: getToday(), end: getToday() }
  }
}
