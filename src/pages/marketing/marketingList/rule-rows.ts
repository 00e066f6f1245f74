import type { GoodsLine } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { chooseOption } from '@/select-model'
import { quantityLimitRules } from './promotion'
import type { PromotionEditMixin } from './promotion-edit'

/** The properties of a header row in which the user types a number with up to two decimals. */
export const decimalInput = { type: 'num', hasNum: true, decimals: 2 } as const

const [firstRule] = quantityLimitRules
export const defaultQuantityLimitRule = { orderBy: firstRule.value, orderByText: firstRule.text }

/** Returns the promotion's quantity limit rule. Returns undefined if there is no rule, or if the app doesn't know it. */
export const findQuantityLimitRule = ({ rules }: PromotionEditMixin) =>
  quantityLimitRules.find(({ value }) => value === rules.orderBy)

/** Creates the row in which the user chooses whether quantities are limited per order, per day or in total. `orderBy` is this choice. */
export const createQuantityLimitRuleRow = (page: PromotionEditMixin): HeaderRow => ({
  label: '设置规则',
  field: 'rules.orderBy',
  getValue: () => page.rules.orderByText,
  async openPicker() {
    const chosen = page.rules.orderByText
    const rule = await chooseOption({ title: '设置规则', valueList: quantityLimitRules, chosen })
    return rule && { header: page.getHeaderWithRules({ orderBy: rule.value, orderByText: rule.text }) }
  },
})

/** Returns the lines to save. Quantity limits that the user has typed for another rule are 0 there, but stay on the screen. */
export function getLinesWithoutUnusedLimits(page: PromotionEditMixin): readonly GoodsLine[] {
  const rule = findQuantityLimitRule(page)
  // an unknown rule could use any of the limits
  if (!rule) return page.tableData

  const clearedLimits: GoodsLine = {}
  for (const otherRule of quantityLimitRules) {
    if (otherRule === rule) continue
    for (const { field } of otherRule.limits) clearedLimits[field] = 0
  }
  return page.tableData.map(line => ({ ...line, ...clearedLimits }))
}
