import { shallowReactive } from 'vue'
import { countFormat } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import { getEnumKey } from '@/common/voucher'
import { editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import {
  createOrganisationCardRow,
  createStatusCardRow,
  createTextCardRow,
  type DocumentCardRow,
} from '@/lists/card-rows'
import type { Option } from '@/select-model'
import {
  createDocumentNumberField,
  createOptionField,
  createOrganisationField,
  createWarehouseField,
} from '@/select-model/search-fields'
import { pickingStateWords } from '../picking-progress'

const pickStates = shallowReactive<Option[]>([])

const sourceRow: DocumentCardRow = {
  label: '任务来源',
  text({ summaryVoucherNo, applyVoucherNo }) {
    const sources: string[] = []
    if (summaryVoucherNo) sources.push(`要货汇总单（${summaryVoucherNo}）`)
    if (applyVoucherNo) sources.push(`要货单（${applyVoucherNo}）`)
    return sources.join(' ')
  },
  showsWholeText: true,
}

export default {
  title: '分拣任务单',
  voucherType: 'SL_REQUIRE_PICK',
  priceKind: null,
  createPermission: null,
  // only the signed-in user's own tasks; this is a getter because another user may sign in later
  get filters() {
    return { state: 'AUDIT', hasWeigh: '0', purchaseId: getUserInfo().employeeId }
  },
  optionLists: { pickStates },
  fields: [
    createDocumentNumberField(),
    createOrganisationField('分拣门店'),
    createWarehouseField('分拣仓库', { title: '分拣仓库' }),
    createOptionField('分拣状态', pickStates, { keyPrefix: 'handleState' }),
  ],
  hasStateField: false,
  rows: [
    createOrganisationCardRow('分拣门店'),
    sourceRow,
    {
      label: '完成情况',
      text: ({ adviceCount, count }) =>
        `待拣：${countFormat(Number(adviceCount ?? 0) - Number(count ?? 0))} 已拣：${countFormat(count)}`,
      isBold: true,
    },
    { ...createStatusCardRow('分拣状态', 'handleState', pickingStateWords), isBadge: true },
    createTextCardRow('经手人', 'purchaseName'),
  ],
  totals: [],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '开始分拣',
      permission: 'confirm',
      isNextStep: ({ handleState }) => getEnumKey(handleState) !== 'FINISH',
      isShown: ({ handleState, state }) => getEnumKey(handleState) !== 'STORE_OUT' && getEnumKey(state) !== 'NOAUDIT',
    },
  ],
} satisfies ListKind
