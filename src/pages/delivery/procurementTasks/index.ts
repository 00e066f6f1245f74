import { shallowReactive } from 'vue'
import { getUserInfo } from '@/common/session'
import { type EnumValue, getEnumKey } from '@/common/voucher'
import { editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { createOrganisationCardRow, createTextCardRow, type DocumentCardRow, type Tone } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import {
  createDocumentNumberField,
  createOptionField,
  createOrganisationField,
  createWarehouseField,
} from '@/select-model/search-fields'

const purchaseStates = shallowReactive<Option[]>([])

/** The state of the purchase. Its text comes from the server. */
const purchaseStateRow: DocumentCardRow = {
  label: '采购状态',
  isBadge: true,
  getStatusLabels({ handleState }) {
    const { text = '' } = (handleState ?? {}) as Partial<EnumValue>
    const tones: Readonly<Record<string, Tone>> = { NO: 'faint', PICKING: 'warning' }
    return text ? [{ text, tone: tones[getEnumKey(handleState)] ?? 'good' }] : []
  },
}

export default {
  title: '采购任务单',
  voucherType: 'SL_PURCHASE_TASK',
  priceKind: 'PURCHASE_PRICE',
  createPermission: null,
  // only the signed-in buyer's own tasks; this is a getter because another buyer may sign in later
  get filters() {
    return { state: 'AUDIT', buyerId: getUserInfo().employeeId }
  },
  optionLists: { purchaseStates },
  fields: [
    createDocumentNumberField(),
    createOrganisationField('任务机构', { title: '采购机构' }),
    createWarehouseField('任务仓库', { title: '采购仓库' }),
    createOptionField('处理状态', purchaseStates, { keyPrefix: 'handleState' }),
  ],
  states: [
    { value: 'NOAUDIT', text: '待审核', tone: 'faint' },
    { value: 'AUDIT', text: '待验收', tone: 'busy' },
    { value: 'REJECT', text: '已拒收', tone: 'danger' },
    { value: 'FINISH', text: '已验收', tone: 'good' },
  ],
  hasStateField: false,
  rows: [createTextCardRow('汇总单号', 'summaryVoucherNo'), createOrganisationCardRow('采购门店'), purchaseStateRow],
  totals: [],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '开始采购',
      permission: 'confirm',
      isNextStep: ({ handleState }) => getEnumKey(handleState) !== 'FINISH',
      isShown: ({ handleState }) => Boolean(getEnumKey(handleState)) && getEnumKey(handleState) !== 'STORE_IN',
    },
  ],
} satisfies ListKind
