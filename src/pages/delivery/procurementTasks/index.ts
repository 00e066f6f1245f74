import { shallowReactive } from 'vue'
import { userInfo } from '@/common/session'
import { type Enumerated, getEnumKey } from '@/common/voucher'
import { editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { type CardRow, organisationRow, type Tone, textRow } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import { documentNumberField, optionField, organisationField, warehouseField } from '@/select-model/search-fields'

const purchaseStates = shallowReactive<Option[]>([])

/** The state of the purchase. Its text comes from the server. */
const progressRow: CardRow = {
  label: '采购状态',
  state: true,
  words({ handleState }) {
    const { text = '' } = (handleState ?? {}) as Partial<Enumerated>
    const tones: Readonly<Record<string, Tone>> = { NO: 'faint', PICKING: 'warning' }
    return text ? [{ text, tone: tones[getEnumKey(handleState)] ?? 'good' }] : []
  },
}

export default {
  title: '采购任务单',
  voucherType: 'SL_PURCHASE_TASK',
  priceKind: 'PURCHASE_PRICE',
  creates: null,
  // only the signed-in buyer's own tasks; this is a getter because another buyer may sign in later
  get filters() {
    return { state: 'AUDIT', buyerId: userInfo().employeeId }
  },
  options: { purchaseStates },
  fields: [
    documentNumberField(),
    organisationField('任务机构', { title: '采购机构' }),
    warehouseField('任务仓库', { title: '采购仓库' }),
    optionField('处理状态', purchaseStates, { name: 'handleState' }),
  ],
  states: [
    { value: 'NOAUDIT', text: '待审核', tone: 'faint' },
    { value: 'AUDIT', text: '待验收', tone: 'busy' },
    { value: 'REJECT', text: '已拒收', tone: 'danger' },
    { value: 'FINISH', text: '已验收', tone: 'good' },
  ],
  stateHint: null,
  rows: [textRow('汇总单号', 'summaryVoucherNo'), organisationRow('采购门店'), progressRow],
  totals: [],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '开始采购',
      code: 'confirm',
      isNextStep: ({ handleState }) => getEnumKey(handleState) !== 'FINISH',
      isShown: ({ handleState }) => Boolean(getEnumKey(handleState)) && getEnumKey(handleState) !== 'STORE_IN',
    },
  ],
} satisfies ListKind
