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
  const day = toNumber(period)
  const getDateAfterDays = (days: number) => now.add(days, 'days').format('YYYY-MM-DD')
  switch (mode) {
    case 'WEEK':
      return getDateAfterDays(7)
    case 'MONTH':
      return getDateAfterDays(30)
    case 'OTHER':
      return getDateAfterDays(day)
    case 'DATE': {
      const getPaymentDateInMonth = (monthsFromNow: number) => {
        const month = new DateHelper(now.format('YYYY-MM-01')).add(monthsFromNow, 'months')
        const lastDay = Number(month.add(1, 'months').add(-1, 'days').format('DD'))
        // if the month doesn't have this day, its last day counts
        return month.format('YYYY-MM-') + String(Math.min(Math.max(day, 1), lastDay)).padStart(2, '0')
      }
      return options.canBeThisMonth && getPaymentDateInMonth(0) > now.format('YYYY-MM-DD')
        ? getPaymentDateInMonth(0)
        : getPaymentDateInMonth(1)
    }
    default:
      return getDateAfterDays(0)
  }
}
