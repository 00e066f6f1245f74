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

const UNLIMITED_YEARS = 100
const yearsByPeriod: Record<string, number> = {
  LONGTERM: UNLIMITED_YEARS,
  ONEYEAR: 1,
  TWOYEARS: 2,
  THREEYEARS: 3,
  FIVEYEARS: 5,
  TENYEARS: 10,
}

function getValidityPeriod({
  hasPayPlan,
  periodWay,
  periodNum,
  period,
  periodVal,
}: RechargeRule): [number, string] | undefined {
  if (!hasPayPlan) {
    const key = getEnumKey(period)
    return key === 'DEFINED'
      ? [toNumber(periodVal), 'months']
      : yearsByPeriod[key]
        ? [yearsByPeriod[key], 'years']
        : undefined
  }
  const way = getEnumKey(periodWay)
  if (way === 'MONTH') return [toNumber(periodNum), 'months']
  if (way === 'YEAR') return [toNumber(periodNum), 'years']
  return /^LONG_?TERM$/.test(way) ? [toNumber(periodNum) || UNLIMITED_YEARS, 'years'] : undefined
}

/** Returns the first and last date of validity for a card that is issued today. Both are empty if the rule contains no period. */
export function getValidityDates(rule: RechargeRule): { startTime: string; endTime: string } {
  const term = getValidityPeriod(rule)
  const today = new DateHelper()
  return { startTime: term ? today.format() : '', endTime: term ? today.add(...term).format() : '' }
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
export function getAmountLimitNotes({ minAmount, maxAmount }: AmountLimits): readonly string[] {
  const [least, most] = [surroundWithSpaces(money(minAmount)), surroundWithSpaces(money(maxAmount))]
  if (minAmount > 0 && maxAmount > 0) return [`注：本卡充值金额区间为：[${least}${surroundWithSpaces('-')}${most}]`]
  if (minAmount > 0) return [`注：本卡最低充值金额为：[${least}]`]
  return maxAmount > 0 ? [`注：本卡最高充值金额为：[${most}]`] : []
}
