import { shallowReactive } from 'vue'
import { approvedState, inReviewState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import {
  approverRow,
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  creatorRow,
  type DocumentCardRow,
} from '@/lists/card-rows'
import type { Option } from '@/select-model'
import {
  createDocumentNumberField,
  createOptionField,
  createOrganisationField,
  createWarehouseField,
} from '@/select-model/search-fields'
import { parsePurchaseTasks } from './tasks'

const states = shallowReactive<Option[]>([])

/** The row with the number of the purchase task. If there are several tasks, only the first number appears, in colour. */
const taskRow: DocumentCardRow = {
  label: '任务单号',
  text({ purchaseTaskVouchers }) {
    const tasks = parsePurchaseTasks(purchaseTaskVouchers)
    return tasks.length > 1 ? '' : tasks[0]?.no
  },
  getStatusLabels({ purchaseTaskVouchers }) {
    const [first, ...others] = parsePurchaseTasks(purchaseTaskVouchers)
    return first?.no && others.length > 0 ? [{ text: first.no, tone: 'busy' }] : []
  },
}

export default {
  title: '采购任务验收单',
  screenTitle: '采购任务验收',
  voucherType: 'SL_PURCHASE_CONFIRM_TASK',
  priceKind: 'PURCHASE_PRICE',
  optionLists: { states },
  fields: [
    createDocumentNumberField(),
    createOrganisationField('采购机构'),
    createWarehouseField('采购仓库', { title: '采购仓库' }),
    createOptionField('单据状态', states),
  ],
  states: [unapprovedState, approvedState, inReviewState],
  hasStateField: false,
  rows: [
    taskRow,
    createOrganisationCardRow('采购门店'),
    createQuantityAmountCardRow('采购数量金额'),
    createQuantityAmountCardRow('验收数量金额', 'confirmCount', 'confirmAmount'),
    creatorRow,
    { ...approverRow, isShown: ({ checkName }) => Boolean(checkName) },
  ],
  totals: [],
  footerRow: null,
} satisfies ListKind
