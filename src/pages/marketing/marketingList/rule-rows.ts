import type { GoodsLine } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { open } from '@/platform/dialogs'
import { SelectCustomer } from '@/select-model'
import { limitRules } from './promotion'
import type { PromotionEditMixin } from './promotion-edit'

const [{ value: orderBy, text: orderByText }] = limitRules
/** What limits the goods of a new promotion. */
export const usualLimit = { orderBy, orderByText }

/** The rule by which a goods is limited. */
export const limitOf = ({ rules }: PromotionEditMixin) => limitRules.find(({ value }) => value === rules.orderBy)

/** How much of a goods is sold at the promotion's terms. */
export const limitRow = (page: PromotionEditMixin): HeaderRow => ({
  label: '设置规则',
  field: 'rules.orderBy',
  value: () => page.rules.orderByText,
  async pick() {
    const chosen = page.rules.orderByText
    const rule = await open(SelectCustomer, { title: '设置规则', valueList: limitRules, chosen })
    return rule && { header: page.withRules({ orderBy: rule.value, orderByText: rule.text }) }
  },
})

/** The lines with the limits of the rule in force. Those typed for another rule stay on the screen. */
export function withinLimits(page: PromotionEditMixin): readonly GoodsLine[] {
  const rule = limitOf(page)
  // a rule that the app doesn't know has limits of its own
  if (!rule) return page.tableData
  const others = limitRules.filter(other => other !== rule).flatMap(({ limits }) => limits.map(([key]) => [key, 0]))
  return page.tableData.map(line => ({ ...line, ...Object.fromEntries(others) }))
}
