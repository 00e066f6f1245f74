import { shallowReactive } from 'vue'
import { countFormat } from '@/common/number-format'
import { userInfo } from '@/common/session'
import { getEnumKey } from '@/common/voucher'
import { editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { type CardRow, organisationRow, textRow, wordRow } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import { documentNumberField, optionField, organisationField, warehouseField } from '@/select-model/search-fields'
import { pickingProgress } from '../picking-progress'

const pickStates = shallowReactive<Option[]>([])

const sourceRow: CardRow = {
  label: '任务来源',
  text: ({ summaryVoucherNo, applyVoucherNo }) =>
    [summaryVoucherNo && `要货汇总单（${summaryVoucherNo}）`, applyVoucherNo && `要货单（${applyVoucherNo}）`]
      .filter(Boolean)
      .join(' '),
  whole: true,
}

export default {
  title: '分拣任务单',
  voucherType: 'SL_REQUIRE_PICK',
  priceKind: null,
  creates: null,
  // only the signed-in user's own tasks; this is a getter because another user may sign in later
  get filters() {
    return { state: 'AUDIT', hasWeigh: '0', purchaseId: userInfo().employeeId }
  },
  options: { pickStates },
  fields: [
    documentNumberField(),
    organisationField('分拣门店'),
    warehouseField('分拣仓库', { title: '分拣仓库' }),
    optionField('分拣状态', pickStates, { name: 'handleState' }),
  ],
  stateHint: null,
  rows: [
    organisationRow('分拣门店'),
    sourceRow,
    {
      label: '完成情况',
      text: ({ adviceCount, count }) =>
        `待拣：${countFormat(Number(adviceCount ?? 0) - Number(count ?? 0))} 已拣：${countFormat(count)}`,
      strong: true,
    },
    { ...wordRow('分拣状态', 'handleState', pickingProgress), state: true },
    textRow('经手人', 'purchaseName'),
  ],
  totals: [],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '开始分拣',
      code: 'confirm',
      isNextStep: ({ handleState }) => getEnumKey(handleState) !== 'FINISH',
      isShown: ({ handleState, state }) => getEnumKey(handleState) !== 'STORE_OUT' && getEnumKey(state) !== 'NOAUDIT',
    },
  ],
} satisfies ListKind
