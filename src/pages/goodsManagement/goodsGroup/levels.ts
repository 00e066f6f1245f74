import { type Numeric, toNumber } from '@/common/number-format'
import type { TierNumber } from '../priceAdjustment/ladder-groups'

/** The names of the collection types in the list of collections. Documents use the slightly different names in `collectionTypes`. */
export const collectionTypeNames: Record<string, string> = {
  LADDER: '统一阶梯价格',
  SINGLE_LADDER: '独立阶梯价格',
  COUNT_LADDER: '件数阶梯价格',
  AMOUNT_LADDER: '金额阶梯价格',
}

interface TierCaptions {
  heading: string
  tier: string
  /** Caption of the minimum quantity or amount. */
  from: string
  /** Caption of the price or discount. Missing if the tier has none. */
  value?: string
  /** Caption of the deduction rate. Missing if the tier has none. */
  point?: string
}
const priceTierCaptions = { heading: '阶梯价设置', tier: '阶梯价', from: '阶梯数量' }
const discountTierCaptions = { heading: '阶梯折扣设置', tier: '阶梯折扣', value: '阶梯折扣率', point: '阶梯扣率' }

/**
 * Returns the captions for the fields of a quantity tier. If each product has its own prices ("SINGLE_LADDER"), the tier itself only has a
 * minimum quantity.
 */
export function getTierCaptions(type?: string): TierCaptions {
  if (type === 'COUNT_LADDER') return { ...discountTierCaptions, from: '满足件数' }
  if (type === 'AMOUNT_LADDER') return { ...discountTierCaptions, from: '满足金额' }
  if (type === 'SINGLE_LADDER') return priceTierCaptions
  return { ...priceTierCaptions, value: '阶梯价格', point: '阶梯扣率' }
}

export type TierField = `ladder${'Count' | 'Price' | 'Point'}${TierNumber}`

/** The quantity tiers of a collection: which ones are switched on, and their values. */
export type TierValues = Partial<Record<TierField, Numeric> & Record<`hasLadder${TierNumber}`, boolean>>

export interface TierError {
  field: TierField
  message: string
}

/**
 * Returns the validation errors for the quantity tiers that are switched on. Each tier must start at a higher quantity (or amount) than the
 * previous one, and have a lower price. No two tiers can have the same deduction rate, except 0.
 */
export function findTierErrors(values: TierValues, tiers: readonly TierNumber[], type?: string): TierError[] {
  const enabledTiers = tiers.filter(tier => values[`hasLadder${tier}`])
  const captions = getTierCaptions(type)
  const errors = findOrderErrors(values, enabledTiers, 'ladderCount', captions.from)
  if (captions.value) errors.push(...findOrderErrors(values, enabledTiers, 'ladderPrice', captions.value))
  if (captions.point) errors.push(...findRepeatedRateErrors(values, enabledTiers, captions.point))
  return errors
}

/** Returns an error for each value that is 0, or that isn't higher (`ladderCount`) or lower (`ladderPrice`) than in the previous tier. */
function findOrderErrors(
  values: TierValues,
  enabledTiers: readonly TierNumber[],
  valueName: 'ladderCount' | 'ladderPrice',
  caption: string,
): TierError[] {
  const errors: TierError[] = []
  for (const [index, tier] of enabledTiers.entries()) {
    const field = `${valueName}${tier}` as const
    const value = toNumber(values[field])
    if (value === 0) {
      errors.push({ field, message: `${caption}${tier}不能为0` })
      continue
    }

    const previousTier = enabledTiers[index - 1]
    if (!previousTier) continue
    const previousValue = toNumber(values[`${valueName}${previousTier}`])
    if (valueName === 'ladderCount' && value <= previousValue) {
      errors.push({ field, message: `${caption}${tier}要大于${caption}${previousTier}` })
    }
    if (valueName === 'ladderPrice' && value >= previousValue) {
      errors.push({ field, message: `${caption}${tier}要小于${caption}${previousTier}` })
    }
  }
  return errors
}

/** Returns an error for each tier that has the same deduction rate as an earlier one. */
function findRepeatedRateErrors(values: TierValues, enabledTiers: readonly TierNumber[], caption: string): TierError[] {
  const errors: TierError[] = []
  for (const [index, tier] of enabledTiers.entries()) {
    const field = `ladderPoint${tier}` as const
    const rate = toNumber(values[field])
    if (rate === 0) continue
    const earlierTiers = enabledTiers.slice(0, index)
    const tierWithSameRate = earlierTiers.find(other => toNumber(values[`ladderPoint${other}`]) === rate)
    if (tierWithSameRate)
      errors.push({ field, message: `${caption}${tierWithSameRate}与${caption}${tier}的值不能相同` })
  }
  return errors
}
