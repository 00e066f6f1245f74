import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'

/**
 * When a supplier is to be paid, by his settlement mode. "DATE" names a day of the month: of the next month, or, where
 * `thisMonthToo` holds, of this one while the day still lies ahead. A month that lacks the day has it on its last.
 */
export function payDate(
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
