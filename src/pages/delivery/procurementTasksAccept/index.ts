import { shallowReactive } from 'vue'
import { audited, inReview, type ListKind, noAudit } from '@/documents/list/list-kind'
import { approverRow, type CardRow, countAndAmountRow, creatorRow, organisationRow } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import { documentNumberField, optionField, organisationField, warehouseField } from '@/select-model/search-fields'
import { parseTasks } from './tasks'

const states = shallowReactive<Option[]>([])

/** Shows the number of the purchase task. If there are several tasks, shows only the first number, in colour. */
const taskRow: CardRow = {
  label: '任务单号',
  text({ purchaseTaskVouchers }) {
    const tasks = parseTasks(purchaseTaskVouchers)
    return tasks.length > 1 ? '' : tasks[0]?.no
  },
  words({ purchaseTaskVouchers }) {
    const [first, ...others] = parseTasks(purchaseTaskVouchers)
    return first?.no && others.length > 0 ? [{ text: first.no, tone: 'busy' }] : []
  },
}

export default {
  title: '采购任务验收单',
  heading: '采购任务验收',
  voucherType: 'SL_PURCHASE_CONFIRM_TASK',
  priceKind: 'PURCHASE_PRICE',
  options: { states },
  fields: [
    documentNumberField(),
    organisationField('采购机构'),
    warehouseField('采购仓库', { title: '采购仓库' }),
    optionField('单据状态', states),
  ],
  states: [noAudit, audited, inReview],
  stateHint: null,
  rows: [
    taskRow,
    organisationRow('采购门店'),
    countAndAmountRow('采购数量金额'),
    countAndAmountRow('验收数量金额', 'confirmCount', 'confirmAmount'),
    creatorRow,
    { ...approverRow, isShown: ({ checkName }) => Boolean(checkName) },
  ],
  totals: [],
  footerRow: null,
} satisfies ListKind
