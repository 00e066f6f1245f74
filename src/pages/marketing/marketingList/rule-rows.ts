import type { GoodsLine } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { open } from '@/platform/dialogs'
import { SelectCustomer } from '@/select-model'
import { limitRules } from './promotion'
import type { PromotionEditMixin } from './promotion-edit'

const [{ value: orderBy, text: orderByText }] = limitRules
export const defaultLimitRule = { orderBy, orderByText }

/** Returns the promotion's limit rule, or undefined if the promotion has none or one that the app doesn't know. */
export const findLimitRule = ({ rules }: PromotionEditMixin) => limitRules.find(({ value }) => value === rules.orderBy)

export const createLimitRuleRow = (page: PromotionEditMixin): HeaderRow => ({
  label: '设置规则',
  field: 'rules.orderBy',
  getValue: () => page.rules.orderByText,
  async openPicker() {
    const chosen = page.rules.orderByText
    const rule = await open(SelectCustomer, { title: '设置规则', valueList: limitRules, chosen })
    return rule && { header: page.getHeaderWithRules({ orderBy: rule.value, orderByText: rule.text }) }
  },
})

/**
 * Returns the lines as they are saved: with the quantity limits of the chosen rule only. Limits that the user has typed for another rule
 * are saved as 0, but stay on the screen.
 */
export function getLinesWithChosenLimits(page: PromotionEditMixin): readonly GoodsLine[] {
  const rule = findLimitRule(page)
  // the app can't tell which limits belong to an unknown rule, so it keeps them all
  if (!rule) return page.tableData
  const others = limitRules.filter(other => other !== rule).flatMap(({ limits }) => limits.map(([key]) => [key, 0]))
  return page.tableData.map(line => ({ ...line, ...Object.fromEntries(others) }))
}
