import { type Numeric, toNumber } from '@/common/number-format'
import type { TierNumber } from '../priceAdjustment/ladder-groups'

/** The names of the collection types in the list of collections. Documents use the slightly different names in `collectionTypes`. */
export const collectionTypeNames: Record<string, string> = {
  LADDER: '统一阶梯价格',
  SINGLE_LADDER: '独立阶梯价格',
  COUNT_LADDER: '件数阶梯价格',
  AMOUNT_LADDER: '金额阶梯价格',
}

/**
 * Returns the captions for the fields of a quantity tier. If each product has its own prices ("SINGLE_LADDER"), the tier itself only has a
 * minimum quantity.
 */
export function getTierCaptions(type = 'LADDER') {
  const isDiscount = type === 'COUNT_LADDER' || type === 'AMOUNT_LADDER'
  const from = { COUNT_LADDER: '满足件数', AMOUNT_LADDER: '满足金额' }[type] ?? '阶梯数量'
  return {
    heading: isDiscount ? '阶梯折扣设置' : '阶梯价设置',
    tier: isDiscount ? '阶梯折扣' : '阶梯价',
    from,
    value: type === 'SINGLE_LADDER' ? undefined : isDiscount ? '阶梯折扣率' : '阶梯价格',
    point: type === 'SINGLE_LADDER' ? undefined : '阶梯扣率',
  }
}

export type TierField = `ladder${'Count' | 'Price' | 'Point'}${TierNumber}`

/** The quantity tiers of a collection: which ones are switched on, and their values. */
export type TierValues = Partial<Record<TierField, Numeric> & Record<`hasLadder${TierNumber}`, boolean>>

export interface TierError {
  field: TierField
  text: string
}

/**
 * Returns the validation errors for the quantity tiers that are switched on. Each tier must start at a higher quantity (or amount) than the
 * previous one, and have a lower price. No two tiers can have the same deduction rate, except 0.
 */
export function findTierErrors(values: TierValues, tiers: readonly TierNumber[], type?: string): TierError[] {
  const { from, value, point } = getTierCaptions(type)
  const enabledTiers = tiers.filter(tier => values[`hasLadder${tier}`])
  const getFieldAsNumber = (field: TierField) => toNumber(values[field])
  const counts = enabledTiers.flatMap((tier, index): TierError[] => {
    const [field, previous] = [`ladderCount${tier}` as const, enabledTiers[index - 1]]
    if (getFieldAsNumber(field) === 0) return [{ field, text: `${from}${tier}不能为0` }]
    const isHigher = !previous || getFieldAsNumber(field) > getFieldAsNumber(`ladderCount${previous}`)
    return isHigher ? [] : [{ field, text: `${from}${tier}要大于${from}${previous}` }]
  })
  const prices = enabledTiers.flatMap((tier, index): TierError[] => {
    const [field, previous] = [`ladderPrice${tier}` as const, enabledTiers[index - 1]]
    if (!value) return []
    if (getFieldAsNumber(field) === 0) return [{ field, text: `${value}${tier}不能为0` }]
    const isLower = !previous || getFieldAsNumber(field) < getFieldAsNumber(`ladderPrice${previous}`)
    return isLower ? [] : [{ field, text: `${value}${tier}要小于${value}${previous}` }]
  })
  const points = enabledTiers.flatMap((tier, index): TierError[] => {
    const field = `ladderPoint${tier}` as const
    const tierWithSameRate = enabledTiers
      .slice(0, index)
      .find(
        other => getFieldAsNumber(field) !== 0 && getFieldAsNumber(`ladderPoint${other}`) === getFieldAsNumber(field),
      )
    return point && tierWithSameRate
      ? [{ field, text: `${point}${tierWithSameRate}与${point}${tier}的值不能相同` }]
      : []
  })
  return [...counts, ...prices, ...points]
}
