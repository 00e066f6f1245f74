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
const YESTERDAY = 1
const DAY_BEFORE_YESTERDAY = 2
export const LAST_WEEK = 3
const LAST_MONTH = 4
const LAST_THREE_MONTHS = 5
const LAST_SIX_MONTHS = 6
export const CUSTOM_RANGE = 7

/** Returns the date range of a preset. A custom range starts out as the range that was selected before. */
export function getPresetDateRange(
  preset: number,
  previousRange: DateRange = { start: getToday(), end: getToday() },
): DateRange {
  const getPastDate = (amount: number, unit: 'day' | 'month') => new DateHelper().subtract(amount, unit).format()
  switch (preset) {
    case YESTERDAY:
      return { start: getPastDate(1, 'day'), end: getPastDate(1, 'day') }
    case DAY_BEFORE_YESTERDAY:
      return { start: getPastDate(2, 'day'), end: getPastDate(2, 'day') }
    case LAST_WEEK:
      return { start: getPastDate(7, 'day'), end: getToday() }
    case LAST_MONTH:
      return { start: getPastDate(1, 'month'), end: getToday() }
    case LAST_THREE_MONTHS:
      return { start: getPastDate(3, 'month'), end: getToday() }
    case LAST_SIX_MONTHS:
      return { start: getPastDate(6, 'month'), end: getToday() }
    case CUSTOM_RANGE:
      return previousRange
    default:
      return { start: getToday(), end: getToday() }
  }
}
