import { cleanDecimal, toNumber } from '@/common/number-format'
import type { Check } from '@/documents/editor/checks'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { yesNoOptions } from '@/forms/form-row'
import { toast } from '@/platform/overlay'
import type { DiscountTier, PromotionRules } from './promotion'
import type { RangedPromotion } from './ranged-edit'
import { decimalInput } from './rule-rows'

const MAX_TIERS = 5
const createTier = (): DiscountTier => ({ fullValue: 0, discountValue: 0, maxGiftAmount: 0 })

export const createDefaultTierRules = (): PromotionRules => ({
  range: 'GOODS',
  rangeText: '商品',
  hasActivityOverlay: false,
  activityCondition: 0,
  discountList: [createTier()],
})

/** The texts for entering a tier's discount: the label and the unit of the header row, and the error message if the discount is missing. */
export interface TierDiscountTexts {
  label: string
  unit: string
  missingDiscountMessage: string
}

/** What the customer must reach for a tier: an amount of money or a number of pieces. */
const tierConditions = [
  { text: '金额', value: 0, unit: '元' },
  { text: '数量', value: 1, unit: '件' },
] as const
const getTierConditionOption = ({ activityCondition }: PromotionRules) =>
  tierConditions[Number(activityCondition) === 1 ? 1 : 0]

const getTierFieldPath = (index: number, key: keyof DiscountTier) => `rules.discountList.${index}.${key}` as const

/** Creates the row for a rule that the user switches on or off. `key` is the rule's field. */
const createYesNoRow = (
  page: RangedPromotion,
  label: string,
  key: 'hasActivityOverlay' | 'hasIncrement',
): HeaderRow => ({
  label,
  field: `rules.${key}`,
  getValue: () => Boolean(page.rules[key]),
  options: yesNoOptions,
  setValue: (_, value) => page.apply({ header: page.getHeaderWithRules({ [key]: value }) }),
})

/** Creates the row that sets whether the promotion can be combined with others. */
export const createCombinationRow = (page: RangedPromotion): HeaderRow =>
  createYesNoRow(page, '是否叠加', 'hasActivityOverlay')

/** Creates the row that sets whether the discount repeats, for example 10 off for every 100 that the customer spends. */
export const createDiscountPerMultipleRow = (page: RangedPromotion): HeaderRow =>
  createYesNoRow(page, '是否累计', 'hasIncrement')

/** Creates the header rows for the tiers: the type of condition (amount or quantity), three rows for each tier, and a row that adds a tier. */
export function createTierRows(page: RangedPromotion, discountTexts: TierDiscountTexts): HeaderRow[] {
  const { rules } = page
  const { discountList: tiers = [] } = rules
  const conditionTypeRow: HeaderRow = {
    label: '活动依据',
    field: 'rules.activityCondition',
    getValue: () => getTierConditionOption(rules).value,
    options: tierConditions,
    setValue: (_, activityCondition) =>
      page.apply({ header: page.getHeaderWithRules({ activityCondition: Number(activityCondition) }) }),
  }
  const rowsOfTiers = tiers.flatMap((_, index) => createRowsOfTier(page, index, discountTexts))
  return [conditionTypeRow, ...rowsOfTiers, createAddTierRow(page)]
}

const setTiers = (page: RangedPromotion, discountList: readonly DiscountTier[]) =>
  page.apply({ header: page.getHeaderWithRules({ discountList }) })

/** Creates the three rows of a tier: what the customer must reach, the discount, and the maximum discount. */
function createRowsOfTier(page: RangedPromotion, index: number, discountTexts: TierDiscountTexts): HeaderRow[] {
  const { rules } = page
  const { hasIncrement: isDiscountRepeated } = rules

  const conditionRow = createTierNumberRow(page, index, 'fullValue', {
    label: isDiscountRepeated ? '消费每满' : '消费满',
    unit: getTierConditionOption(rules).unit,
  })
  // while the discount repeats, tiers can be neither added nor deleted
  if (!isDiscountRepeated) conditionRow.buttons = [createDeleteTierButton(page, index)]

  return [
    conditionRow,
    createTierNumberRow(page, index, 'discountValue', discountTexts),
    createTierNumberRow(page, index, 'maxGiftAmount', { label: '优惠上限', unit: '元' }),
  ]
}

function createDeleteTierButton(page: RangedPromotion, index: number) {
  const remainingTiers = page.rules.discountList?.filter((_, otherIndex) => otherIndex !== index) ?? []
  return {
    icon: 'iconshanchu',
    label: `删除第${index + 1}档`,
    isDestructive: true,
    run: () => setTiers(page, remainingTiers),
  }
}

/** Creates the row for one number of a tier. `key` is the number's field in the tier. */
function createTierNumberRow(
  page: RangedPromotion,
  index: number,
  key: keyof DiscountTier,
  { label, unit }: Pick<TierDiscountTexts, 'label' | 'unit'>,
): HeaderRow {
  const { discountList: tiers = [] } = page.rules
  return {
    label,
    field: getTierFieldPath(index, key),
    ...decimalInput,
    must: key !== 'maxGiftAmount',
    getValue: () => tiers[index]?.[key],
    getSuffix: () => unit,
    setValue(_, text) {
      const value = cleanDecimal(String(text))
      const newTiers = tiers.map((tier, otherIndex) => (otherIndex === index ? { ...tier, [key]: value } : tier))
      return setTiers(page, newTiers)
    },
  }
}

/** Creates the row that adds a tier when the user taps it. It is hidden while the discount repeats (`hasIncrement`). */
function createAddTierRow(page: RangedPromotion): HeaderRow {
  const { discountList: tiers = [], hasIncrement } = page.rules
  return {
    label: '优惠方式',
    field: 'rules.discountList',
    getValue: () => '',
    placeholder: '点击添加',
    isShown: () => !hasIncrement && !page.readonly,
    // runs when the user taps the row; there is nothing to choose here
    openPicker: () => addTier(page, tiers),
  }
}
async function addTier(page: RangedPromotion, tiers: readonly DiscountTier[]): Promise<undefined> {
  if (tiers.length >= MAX_TIERS) {
    toast(`最多只能添加${MAX_TIERS}个优惠方式`)
    return
  }
  await setTiers(page, [...tiers, createTier()])
  page.fieldToHighlight = getTierFieldPath(tiers.length, 'fullValue')
}

/** Creates the checks that each tier has a minimum amount or quantity (`fullValue`), and a discount. */
export function createTierChecks({ rules }: RangedPromotion, { missingDiscountMessage }: TierDiscountTexts): Check[] {
  const { discountList: tiers = [] } = rules
  const createChecksForPositiveValue = (key: keyof DiscountTier, message: string) =>
    tiers.map((tier, index): Check => {
      const isValid = () => toNumber(tier[key]) > 0
      return { isValid, message, field: getTierFieldPath(index, key) }
    })

  return [
    ...createChecksForPositiveValue('fullValue', `消费满足${getTierConditionOption(rules).text}必须大于0`),
    ...createChecksForPositiveValue('discountValue', missingDiscountMessage),
  ]
}
