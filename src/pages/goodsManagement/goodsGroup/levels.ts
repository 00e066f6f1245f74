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
  minimum: string
  /** Caption of the price or discount. Missing if the tier has none. */
  price?: string
  /** Caption of the deduction rate. Missing if the tier has none. */
  deductionRate?: string
}
const minimumQuantityCaptions = { heading: '阶梯价设置', tier: '阶梯价', minimum: '阶梯数量' }
const discountTierCaptions = {
  heading: '阶梯折扣设置',
  tier: '阶梯折扣',
  price: '阶梯折扣率',
  deductionRate: '阶梯扣率',
}

/** Returns the captions for the fields of a quantity tier, depending on the type of the collection. */
export function getTierCaptions(type?: string): TierCaptions {
  if (type === 'COUNT_LADDER') return { ...discountTierCaptions, minimum: '满足件数' }
  if (type === 'AMOUNT_LADDER') return { ...discountTierCaptions, minimum: '满足金额' }
  // each product has its own prices, so the tier itself has none
  if (type === 'SINGLE_LADDER') return minimumQuantityCaptions
  // "LADDER", or the user hasn't chosen a type yet
  return { ...minimumQuantityCaptions, price: '阶梯价格', deductionRate: '阶梯扣率' }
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
  // without a caption for the price or deduction rate, the tiers have none
  const captions = getTierCaptions(type)
  const errors = findSequenceErrors(values, enabledTiers, 'ladderCount', captions.minimum)
  if (captions.price) errors.push(...findSequenceErrors(values, enabledTiers, 'ladderPrice', captions.price))
  if (captions.deductionRate) errors.push(...findRepeatedRateErrors(values, enabledTiers, captions.deductionRate))
  return errors
}

/** How the values of a tier must compare with those of the previous one. */
const tierSequences = {
  ladderCount: { comparisonText: '大于', isInSequence: (value: number, previous: number) => value > previous },
  ladderPrice: { comparisonText: '小于', isInSequence: (value: number, previous: number) => value < previous },
}

/** Returns an error for each minimum quantity that is 0 or doesn't rise, or for each price that is 0 or doesn't fall. */
function findSequenceErrors(
  values: TierValues,
  enabledTiers: readonly TierNumber[],
  valueName: 'ladderCount' | 'ladderPrice',
  caption: string,
): TierError[] {
  // minimum quantities must rise from tier to tier, prices must fall
  const { comparisonText, isInSequence } = tierSequences[valueName]
  const getValue = (tier: TierNumber) => toNumber(values[`${valueName}${tier}`])
  const errors: TierError[] = []
  for (const [index, tier] of enabledTiers.entries()) {
    const field = `${valueName}${tier}` as const
    const value = getValue(tier)
    const previousTier = enabledTiers[index - 1]
    if (value === 0) {
      errors.push({ field, message: `${caption}${tier}不能为0` })
    } else if (previousTier && !isInSequence(value, getValue(previousTier))) {
      errors.push({ field, message: `${caption}${tier}要${comparisonText}${caption}${previousTier}` })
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
    if (!tierWithSameRate) continue
    errors.push({ field, message: `${caption}${tierWithSameRate}与${caption}${tier}的值不能相同` })
  }
  return errors
}
