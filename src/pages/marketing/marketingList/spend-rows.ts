import { cleanDecimal, toNumber } from '@/common/number-format'
import type { Check } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { yesNoOptions } from '@/forms/form-row'
import { toast } from '@/platform/overlay'
import type { Rules, Tier } from './promotion'
import type { RangedPromotion } from './ranged-edit'

const MAX_TIERS = 5
const createTier = (): Tier => ({ fullValue: 0, discountValue: 0, maxGiftAmount: 0 })

export const createSpendingRules = (): Rules => ({
  range: 'GOODS',
  rangeText: '商品',
  hasActivityOverlay: false,
  activityCondition: 0,
  discountList: [createTier()],
})

/** The discount that a tier gives: its label, its unit, and the validation error if it is missing. */
export interface Reward {
  label: string
  mark: string
  missing: string
}

/** What counts towards a tier: the amount of money or the number of pieces. */
const conditions = [
  { text: '金额', value: 0, mark: '元' },
  { text: '数量', value: 1, mark: '件' },
] as const
const getCondition = ({ activityCondition }: Rules) => conditions[Number(activityCondition) === 1 ? 1 : 0]

const getTierField = (at: number, key: keyof Tier) => `rules.discountList.${at}.${key}` as const

const yesNoRow = (page: RangedPromotion, label: string, key: 'hasActivityOverlay' | 'hasIncrement'): HeaderRow => ({
  label,
  field: `rules.${key}`,
  value: () => Boolean(page.rules[key]),
  options: yesNoOptions,
  setValue: (_, value) => page.apply({ header: page.withRules({ [key]: value }) }),
})

/** Creates the row that sets whether the discount repeats, for example 10 off for every 100 that the customer spends. */
export const repeatRow = (page: RangedPromotion): HeaderRow => yesNoRow(page, '是否累计', 'hasIncrement')

/** Creates the rows for the tiers of a promotion. While the discount repeats, tiers can't be added or deleted. */
export function createTierRows(page: RangedPromotion, { label, mark }: Reward): HeaderRow[] {
  const { rules } = page
  const { discountList: tiers = [], hasIncrement } = rules
  const change = (discountList: readonly Tier[]) => ({ header: page.withRules({ discountList }) })
  const tierRow = (at: number, key: keyof Tier, caption: string, unit: string): HeaderRow => ({
    label: caption,
    field: getTierField(at, key),
    type: 'num',
    hasNum: true,
    decimals: 2,
    must: key !== 'maxGiftAmount',
    value: () => tiers[at]?.[key],
    mark: () => unit,
    setValue: (_, text) => {
      const value = cleanDecimal(String(text))
      return page.apply(change(tiers.map((tier, other) => (other === at ? { ...tier, [key]: value } : tier))))
    },
    buttons:
      key === 'fullValue' && !hasIncrement
        ? [
            {
              icon: 'iconshanchu',
              label: `删除第${at + 1}档`,
              danger: true,
              run: () => page.apply(change(tiers.filter((_, other) => other !== at))),
            },
          ]
        : undefined,
  })
  return [
    yesNoRow(page, '是否叠加', 'hasActivityOverlay'),
    {
      label: '活动依据',
      field: 'rules.activityCondition',
      value: () => getCondition(rules).value,
      options: conditions,
      setValue: (_, activityCondition) =>
        page.apply({ header: page.withRules({ activityCondition: Number(activityCondition) }) }),
    },
    ...tiers.flatMap((_, at) => [
      tierRow(at, 'fullValue', hasIncrement ? '消费每满' : '消费满', getCondition(rules).mark),
      tierRow(at, 'discountValue', label, mark),
      tierRow(at, 'maxGiftAmount', '优惠上限', '元'),
    ]),
    {
      label: '优惠方式',
      field: 'rules.discountList',
      value: () => '',
      hint: '点击添加',
      isShown: () => !hasIncrement && !page.readonly,
      async openPicker() {
        if (tiers.length >= MAX_TIERS) toast(`最多只能添加${MAX_TIERS}个优惠方式`)
        else {
          await page.apply(change([...tiers, createTier()]))
          page.pointed = getTierField(tiers.length, 'fullValue')
        }
        return undefined
      },
    },
  ]
}

/** Returns the checks that each tier has a value to reach and a discount. */
export function createTierChecks({ rules }: RangedPromotion, { missing }: Reward): Check[] {
  const { discountList: tiers = [] } = rules
  const createPositiveChecks = (key: keyof Tier, message: string) =>
    tiers.map((tier, at): Check => [() => toNumber(tier[key]) > 0, message, getTierField(at, key)])
  return [
    ...createPositiveChecks('fullValue', `消费满足${getCondition(rules).text}必须大于0`),
    ...createPositiveChecks('discountValue', missing),
  ]
}
