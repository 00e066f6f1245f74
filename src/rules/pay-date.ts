import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'

/**
 * Returns the date on which a supplier must be paid. In the settlement mode "DATE", `period` is the day of the month. The date is usually
 * in the next month. It is in this month if `canBeThisMonth` is true and the day is still to come.
 */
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
    case 'DATE': {
      const firstOfMonth = new DateHelper(now.format('YYYY-MM-01'))
      const dateThisMonth = getDateInMonth(firstOfMonth, toNumber(period))
      const isStillToCome = dateThisMonth > now.format('YYYY-MM-DD')
      if (options.canBeThisMonth && isStillToCome) return dateThisMonth
      return getDateInMonth(firstOfMonth.add(1, 'months'), toNumber(period))
    }
    default:
      return getDateAfterDays(0)
  }
}

/** Returns a day of the month that starts on `firstOfMonth`. If the month doesn't have this day, its last day counts. */
function getDateInMonth(firstOfMonth: DateHelper, day: number): string {
  const lastDay = Number(firstOfMonth.add(1, 'months').add(-1, 'days').format('DD'))
  const existingDay = Math.min(Math.max(day, 1), lastDay)
  return firstOfMonth.format('YYYY-MM-') + String(existingDay).padStart(2, '0')
}
