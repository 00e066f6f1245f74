import dayjs, { type Dayjs, type ManipulateType } from 'dayjs'

export type DateValue = string | number | Date | DateHelper | null | undefined

const units: Record<string, ManipulateType> = {
  day: 'day',
  days: 'day',
  M: 'month',
  month: 'month',
  months: 'month',
  year: 'year',
  years: 'year',
}

/** A date in local time. Adding a month to January 31 gives the last day of February. */
export class DateHelper {
  private readonly date: Dayjs

  constructor(value?: DateValue) {
    this.date = value instanceof DateHelper ? value.date : dayjs(value || undefined)
  }

  format(pattern = 'YYYY-MM-DD'): string {
    return this.date.isValid() ? this.date.format(pattern) : ''
  }

  /** Adds an amount of time, such as 7 and "days". The amount and the unit can be in either order. */
  add(amountOrUnit: number | string, unitOrAmount: number | string): DateHelper {
    const isUnitFirst = Number.isNaN(Number(amountOrUnit))
    const amount = isUnitFirst ? unitOrAmount : amountOrUnit
    const unit = isUnitFirst ? amountOrUnit : unitOrAmount
    return new DateHelper(this.date.add(Number(amount), units[unit] ?? 'day').toDate())
  }

  subtract(amount: number, unit: string): DateHelper {
    return this.add(-amount, unit)
  }

  isBefore(other: DateValue): boolean {
    return this.date.isBefore(new DateHelper(other).date)
  }

  isSameOrBefore(other: DateValue): boolean {
    return !this.date.isAfter(new DateHelper(other).date)
  }
}

export const getToday = (): string => new DateHelper().format('YYYY-MM-DD')
