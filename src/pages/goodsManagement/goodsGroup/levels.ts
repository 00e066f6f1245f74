import { type Numeric, toNumber } from '@/common/number-format'
import type { Level } from '../priceAdjustment/ladder-groups'

/** The names of the collection types in the list. */
export const ladderNames: Record<string, string> = {
  LADDER: '统一阶梯价格',
  SINGLE_LADDER: '独立阶梯价格',
  COUNT_LADDER: '件数阶梯价格',
  AMOUNT_LADDER: '金额阶梯价格',
}

/**
 * Returns the captions for the fields of a level. If each product has its own prices ("SINGLE_LADDER"), the level itself has only a
 * quantity.
 */
export function getLevelCaptions(type = 'LADDER') {
  const discount = type === 'COUNT_LADDER' || type === 'AMOUNT_LADDER'
  const from = { COUNT_LADDER: '满足件数', AMOUNT_LADDER: '满足金额' }[type] ?? '阶梯数量'
  return {
    heading: discount ? '阶梯折扣设置' : '阶梯价设置',
    level: discount ? '阶梯折扣' : '阶梯价',
    from,
    value: type === 'SINGLE_LADDER' ? undefined : discount ? '阶梯折扣率' : '阶梯价格',
    point: type === 'SINGLE_LADDER' ? undefined : '阶梯扣率',
  }
}

export type LevelField = `ladder${'Count' | 'Price' | 'Point'}${Level}`

/** The price levels of a collection: which ones are switched on, and their values. */
export type LevelValues = Partial<Record<LevelField, Numeric> & Record<`hasLadder${Level}`, boolean>>

export interface LevelError {
  field: LevelField
  text: string
}

/**
 * Returns the validation errors for the active levels. Each level must start at a higher quantity than the previous one and have a lower
 * price, and no two levels can have the same deduction rate.
 */
export function findLevelErrors(values: LevelValues, levels: readonly Level[], type?: string): LevelError[] {
  const { from, value, point } = getLevelCaptions(type)
  const used = levels.filter(level => values[`hasLadder${level}`])
  const number = (field: LevelField) => toNumber(values[field])
  const counts = used.flatMap((level, at): LevelError[] => {
    const [field, before] = [`ladderCount${level}` as const, used[at - 1]]
    if (number(field) === 0) return [{ field, text: `${from}${level}不能为0` }]
    const rises = !before || number(field) > number(`ladderCount${before}`)
    return rises ? [] : [{ field, text: `${from}${level}要大于${from}${before}` }]
  })
  const prices = used.flatMap((level, at): LevelError[] => {
    const [field, before] = [`ladderPrice${level}` as const, used[at - 1]]
    if (!value) return []
    if (number(field) === 0) return [{ field, text: `${value}${level}不能为0` }]
    const falls = !before || number(field) < number(`ladderPrice${before}`)
    return falls ? [] : [{ field, text: `${value}${level}要小于${value}${before}` }]
  })
  const points = used.flatMap((level, at): LevelError[] => {
    const field = `ladderPoint${level}` as const
    const same = used.slice(0, at).find(other => number(field) !== 0 && number(`ladderPoint${other}`) === number(field))
    return point && same ? [{ field, text: `${point}${same}与${point}${level}的值不能相同` }] : []
  })
  return [...counts, ...prices, ...points]
}
