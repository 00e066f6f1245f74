import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'

/**
 * Returns the date on which a supplier must be paid. For the settlement mode "DATE", `period` is a day of the next month, or of this month
 * if `thisMonthToo` is true and the day is still to come. In a month without that day, it is the last day.
 */
export function getPaymentDate(
  mode: string,
  period: unknown,
  options: { thisMonthToo?: boolean; now?: DateValue } = {},
): string {
  const now = new DateHelper(options.now)
  const day = toNumber(period)
  const inDays = (days: number) => now.add(days, 'days').format('YYYY-MM-DD')
  switch (mode) {
    case 'WEEK':
      return inDays(7)
    case 'MONTH':
      return inDays(30)
    case 'OTHER':
      return inDays(day)
    case 'DATE': {
      const dayIn = (later: number) => {
        const month = new DateHelper(now.format('YYYY-MM-01')).add(later, 'months')
        const last = Number(month.add(1, 'months').add(-1, 'days').format('DD'))
        return month.format('YYYY-MM-') + String(Math.min(Math.max(day, 1), last)).padStart(2, '0')
      }
      return options.thisMonthToo && dayIn(0) > now.format('YYYY-MM-DD') ? dayIn(0) : dayIn(1)
    }
    default:
      return inDays(0)
  }
}
