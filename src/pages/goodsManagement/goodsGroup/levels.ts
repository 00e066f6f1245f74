import { type Numeric, toNumber } from '@/common/number-format'
import type { LadderLevel } from '../priceAdjustment/ladder-groups'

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
export function getLevelCaptions(type = 'LADDER') {
  const isDiscount = type === 'COUNT_LADDER' || type === 'AMOUNT_LADDER'
  const from = { COUNT_LADDER: '满足件数', AMOUNT_LADDER: '满足金额' }[type] ?? '阶梯数量'
  return {
    heading: isDiscount ? '阶梯折扣设置' : '阶梯价设置',
    level: isDiscount ? '阶梯折扣' : '阶梯价',
    from,
    value: type === 'SINGLE_LADDER' ? undefined : isDiscount ? '阶梯折扣率' : '阶梯价格',
    point: type === 'SINGLE_LADDER' ? undefined : '阶梯扣率',
  }
}

export type LevelField = `ladder${'Count' | 'Price' | 'Point'}${LadderLevel}`

/** The quantity tiers of a collection: which ones are switched on, and their values. */
export type LevelValues = Partial<Record<LevelField, Numeric> & Record<`hasLadder${LadderLevel}`, boolean>>

export interface LevelError {
  field: LevelField
  text: string
}

/**
 * Returns the validation errors for the quantity tiers that are switched on. Each tier must start at a higher quantity (or amount) than the
 * previous one, and have a lower price. No two tiers can have the same deduction rate, except 0.
 */
export function findLevelErrors(values: LevelValues, levels: readonly LadderLevel[], type?: string): LevelError[] {
  const { from, value, point } = getLevelCaptions(type)
  const activeLevels = levels.filter(level => values[`hasLadder${level}`])
  const getNumber = (field: LevelField) => toNumber(values[field])
  const counts = activeLevels.flatMap((level, index): LevelError[] => {
    const [field, previous] = [`ladderCount${level}` as const, activeLevels[index - 1]]
    if (getNumber(field) === 0) return [{ field, text: `${from}${level}不能为0` }]
    const isHigher = !previous || getNumber(field) > getNumber(`ladderCount${previous}`)
    return isHigher ? [] : [{ field, text: `${from}${level}要大于${from}${previous}` }]
  })
  const prices = activeLevels.flatMap((level, index): LevelError[] => {
    const [field, previous] = [`ladderPrice${level}` as const, activeLevels[index - 1]]
    if (!value) return []
    if (getNumber(field) === 0) return [{ field, text: `${value}${level}不能为0` }]
    const isLower = !previous || getNumber(field) < getNumber(`ladderPrice${previous}`)
    return isLower ? [] : [{ field, text: `${value}${level}要小于${value}${previous}` }]
  })
  const points = activeLevels.flatMap((level, index): LevelError[] => {
    const field = `ladderPoint${level}` as const
    const sameLevel = activeLevels
      .slice(0, index)
      .find(other => getNumber(field) !== 0 && getNumber(`ladderPoint${other}`) === getNumber(field))
    return point && sameLevel ? [{ field, text: `${point}${sameLevel}与${point}${level}的值不能相同` }] : []
  })
  return [...counts, ...prices, ...points]
}
