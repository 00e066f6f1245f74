import { DateHelper } from '@/common/date-helper'
import { money, type Numeric, toNumber } from '@/common/number-format'
import { type EnumValue, getEnumKey } from '@/common/voucher'

/** The server's conditions for a new card: the bonus and the limits of the first recharge, the price, and how long the card is valid. */
export interface RechargeRule {
  giftMoney?: Numeric
  giftPoint?: Numeric
  minAmount?: Numeric
  maxAmount?: Numeric
  /**
   * Whether the card has a paid plan. If so, the plan costs `amount`, and is valid for `periodNum` months or years, depending on
   * `periodWay`, or without a limit. Otherwise, the card's validity is in `period` and `periodVal`.
   */
  hasPayPlan?: boolean
  amount?: Numeric
  periodWay?: EnumValue | string
  periodNum?: Numeric
  period?: EnumValue | string
  periodVal?: Numeric
}

/** Returns the values that a recharge rule sets in the form for a new card. */
export function convertRuleToCardFields(rule: RechargeRule) {
  const planPrice = rule.hasPayPlan ? toNumber(rule.amount) : 0
  return {
    giftAmount: toNumber(rule.giftMoney),
    giftPoint: toNumber(rule.giftPoint),
    minAmount: toNumber(rule.minAmount),
    maxAmount: toNumber(rule.maxAmount),
    // the form shows the plan's price as 付费金额
    typeAmount: planPrice,
    ...getValidityDates(rule),
  }
}

const UNLIMITED_YEARS = 100
const yearsByPeriod: Record<string, number> = {
  LONGTERM: UNLIMITED_YEARS,
  ONEYEAR: 1,
  TWOYEARS: 2,
  THREEYEARS: 3,
  FIVEYEARS: 5,
  TENYEARS: 10,
}

/** Returns the first and last date of validity for a card that is issued today. Both are empty if the rule contains no period. */
export function getValidityDates(rule: RechargeRule): { startTime: string; endTime: string } {
  const period = rule.hasPayPlan ? getPeriodOfPaidPlan(rule) : getPeriodWithoutPlan(rule)
  if (!period) return { startTime: '', endTime: '' }
  const today = new DateHelper()
  return { startTime: today.format(), endTime: today.add(period.count, period.unit).format() }
}

interface ValidityPeriod {
  count: number
  unit: 'months' | 'years'
}

function getPeriodOfPaidPlan({ periodWay, periodNum }: RechargeRule): ValidityPeriod | undefined {
  const count = toNumber(periodNum)
  const way = getEnumKey(periodWay)
  if (way === 'MONTH') return { count, unit: 'months' }
  if (way === 'YEAR') return { count, unit: 'years' }
  const isLongTerm = way === 'LONGTERM' || way === 'LONG_TERM'
  return isLongTerm ? { count: count || UNLIMITED_YEARS, unit: 'years' } : undefined
}

function getPeriodWithoutPlan({ period, periodVal }: RechargeRule): ValidityPeriod | undefined {
  const key = getEnumKey(period)
  if (key === 'DEFINED') return { count: toNumber(periodVal), unit: 'months' }
  const years = yearsByPeriod[key]
  return years ? { count: years, unit: 'years' } : undefined
}

interface AmountLimits {
  minAmount: number
  maxAmount: number
}

/** Returns the validation error of a recharge amount, if any. A `minAmount` or `maxAmount` of 0 means that there is no limit. */
export function findRechargeAmountError(amount: number, { minAmount, maxAmount }: AmountLimits): string | undefined {
  if (amount < 0) return '支付金额不足'
  if (minAmount > 0 && amount < minAmount) return '充值金额必须大于最低充值金额'
  return maxAmount > 0 && amount > maxAmount ? '充值金额不能大于最高充值金额' : undefined
}

const surroundWithSpaces = (text: string) => `\u00a0${text}\u00a0`

/** Returns the note with the limits of the recharge amount, or an empty list if there are no limits. */
export function getAmountLimitNotes({ minAmount, maxAmount }: AmountLimits): readonly string[] {
  const minimum = surroundWithSpaces(money(minAmount))
  const maximum = surroundWithSpaces(money(maxAmount))
  const hasMinimum = minAmount > 0
  const hasMaximum = maxAmount > 0
  if (hasMinimum && hasMaximum) return [`注：本卡充值金额区间为：[${minimum}${surroundWithSpaces('-')}${maximum}]`]
  if (hasMinimum) return [`注：本卡最低充值金额为：[${minimum}]`]
  if (hasMaximum) return [`注：本卡最高充值金额为：[${maximum}]`]
  return []
}
