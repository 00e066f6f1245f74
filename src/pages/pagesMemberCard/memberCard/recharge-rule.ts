import { DateHelper } from '@/common/date-helper'
import { money, type Numeric, toNumber } from '@/common/number-format'
import { type Enumerated, keyOf } from '@/common/voucher'

/** The server's conditions for a new card: the bonus and the limits of the first recharge, the price, and how long the card is valid. */
export interface RechargeRule {
  giftMoney?: Numeric
  giftPoint?: Numeric
  minAmount?: Numeric
  maxAmount?: Numeric
  /**
   * Whether the card has a paid plan. It then costs `amount`, and `periodWay` and `periodNum` tell how long it is valid. Otherwise,
   * `period` and `periodVal` do.
   */
  hasPayPlan?: boolean
  amount?: Numeric
  periodWay?: Enumerated | string
  periodNum?: Numeric
  period?: Enumerated | string
  periodVal?: Numeric
}

const FOR_GOOD = 100
const years: Record<string, number> = {
  LONGTERM: FOR_GOOD,
  ONEYEAR: 1,
  TWOYEARS: 2,
  THREEYEARS: 3,
  FIVEYEARS: 5,
  TENYEARS: 10,
}

function lasts({ hasPayPlan, periodWay, periodNum, period, periodVal }: RechargeRule): [number, string] | undefined {
  if (!hasPayPlan) {
    const key = keyOf(period)
    return key === 'DEFINED' ? [toNumber(periodVal), 'months'] : years[key] ? [years[key], 'years'] : undefined
  }
  const way = keyOf(periodWay)
  if (way === 'MONTH') return [toNumber(periodNum), 'months']
  if (way === 'YEAR') return [toNumber(periodNum), 'years']
  return /^LONG_?TERM$/.test(way) ? [toNumber(periodNum) || FOR_GOOD, 'years'] : undefined
}

/** Returns from when until when a card issued today is valid. Both dates are empty if the rule doesn't contain a period. */
export function validity(rule: RechargeRule): { startTime: string; endTime: string } {
  const term = lasts(rule)
  const today = new DateHelper()
  return { startTime: term ? today.format() : '', endTime: term ? today.add(...term).format() : '' }
}

interface Bounds {
  minAmount: number
  maxAmount: number
}

/** Returns the validation error of a recharge amount, if any. A limit of 0 means that there is none. */
export function boundRefusal(amount: number, { minAmount, maxAmount }: Bounds): string | undefined {
  if (amount < 0) return '支付金额不足'
  if (minAmount > 0 && amount < minAmount) return '充值金额必须大于最低充值金额'
  return maxAmount > 0 && amount > maxAmount ? '充值金额不能大于最高充值金额' : undefined
}

const wide = (text: string) => `\u00a0${text}\u00a0`
export function boundNote({ minAmount, maxAmount }: Bounds): readonly string[] {
  const [least, most] = [wide(money(minAmount)), wide(money(maxAmount))]
  if (minAmount > 0 && maxAmount > 0) return [`注：本卡充值金额区间为：[${least}${wide('-')}${most}]`]
  if (minAmount > 0) return [`注：本卡最低充值金额为：[${least}]`]
  return maxAmount > 0 ? [`注：本卡最高充值金额为：[${most}]`] : []
}
