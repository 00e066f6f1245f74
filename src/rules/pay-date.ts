import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'

/** Returns the date on which a supplier must be paid. `period` is a number of days, or with the mode "DATE", a day of the month. */
export function getPaymentDate(
  mode: string,
  period: unknown,
  options: { canBeThisMonth?: boolean; now?: DateValue } = {},
): string {
  const now = new DateHelper(options.now)
  const getDateAfterDays = (days: number) => now.add(days, 'days').format('YYYY-MM-DD')
  switch (mode) {
    case 'WEEK':
      return getDateAfterDays(7)
    case 'MONTH':
      return getDateAfterDays(30)
    case 'OTHER':
      return getDateAfterDays(toNumber(period))
    case 'DATE':
      return getDateOnDay(toNumber(period), now, options.canBeThisMonth)
    default:
      return getDateAfterDays(0)
  }
}

/** Returns the date of a day in the next month or, with `canBeThisMonth`, in this month if that day is still to come. */
function getDateOnDay(day: number, now: DateHelper, canBeThisMonth = false): string {
  const firstOfMonth = new DateHelper(now.format('YYYY-MM-01'))
  const dateThisMonth = getDateInMonth(firstOfMonth, day)
  const isStillToCome = dateThisMonth > now.format('YYYY-MM-DD')
  if (canBeThisMonth && isStillToCome) return dateThisMonth
  return getDateInMonth(firstOfMonth.add(1, 'months'), day)
}

/** Returns a day of the month that starts on `firstOfMonth`. If the month doesn't have this day, its last day counts. */
function getDateInMonth(firstOfMonth: DateHelper, day: number): string {
  const lastDay = Number(firstOfMonth.add(1, 'months').add(-1, 'days').format('DD'))
  const existingDay = Math.min(Math.max(day, 1), lastDay)
  return firstOfMonth.format('YYYY-MM-') + String(existingDay).padStart(2, '0')
}
