import { shallowReactive } from 'vue'
import { money } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { deleteButton, editButton, type ListKind, type ListState, viewButton } from '@/documents/list/list-kind'
import { createTextCardRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import { type NamedRow, type Option, SelectSalesmans } from '@/select-model'
import { definePicker } from '@/select-model/picker'
import { createOptionField } from '@/select-model/search-fields'

const SelectCustomType = definePicker((_: object) => ({
  title: '客户类别',
  url: 'wholesale/customers/queryTypes',
  isUnpaged: true,
  createQuery: () => ({}),
  getRowContent: ({ no, name }: NamedRow & { no?: string }) => ({ title: `（${no ?? ''}）${name ?? ''}` }),
}))

const settleTypes = shallowReactive<Option[]>([])

const states: readonly ListState[] = [
  { value: 'NORMAL', text: '正常状态', tone: 'good' },
  { value: 'DJ_BUSINESS', text: '冻结业务', tone: 'faint' },
  { value: 'DJ_ACCOUNTS', text: '冻结账款', tone: 'danger' },
  { value: 'DISABLED', text: '停用状态', tone: 'warning' },
]

const kind = {
  title: '大客户',
  screenTitle: '客户管理',
  priceKind: null,
  defUrl: 'wholesale/customers',
  initialDatePreset: null,
  fields: [
    { textKey: 'keyword', placeholder: '请输入客户信息' },
    {
      textKey: 'typeName',
      idKey: 'typeId',
      placeholder: '请选择客户类别',
      icon: 'iconleibie',
      hasClear: true,
      async openPicker() {
        const type = await openDialog(SelectCustomType, {})
        return type && { id: type.id, text: type.name }
      },
    },
    createOptionField('结算方式', settleTypes, { keyPrefix: 'settleType', isHiddenWhenCollapsed: false }),
    {
      textKey: 'employName',
      idKey: 'employeeId',
      placeholder: '请选择业务员',
      icon: 'iconkehu2',
      isHiddenWhenCollapsed: true,
      async openPicker() {
        const salesman = await openDialog(SelectSalesmans, { queryForm: { state: 'NORMAL' } })
        return salesman && { id: salesman.id, text: salesman.name }
      },
    },
  ],
  states,
  hasStateField: false,
  optionUrl: 'wholesale/customers/optionsData',
  optionLists: { settleTypes },
  getCardTitle: row => `(${row.no ?? ''})${row.name ?? ''}`,
  rows: [
    { ...createTextCardRow('客户类别', 'typeName'), isHalfWidth: true },
    { ...createTextCardRow('业务员', 'employeeName'), isHalfWidth: true },
    { label: '联系人', text: ({ linker, phone }) => `${linker || '-'}${phone ? `（${phone}）` : ''}` },
    { label: '账户余额', text: row => money(row.allAmount), isBold: true },
    { ...createTextCardRow('价格方案', 'planName'), isHalfWidth: true },
    { label: '结算方式', text: ({ balanceMode }) => (balanceMode as Option | undefined)?.text, isHalfWidth: true },
    createTextCardRow('创建时间', 'createAt'),
  ],
  footerRow: null,
  countLabel: '客户数量',
  totals: [],
  buttons: [
    viewButton,
    { ...editButton, isShown: ({ useId }) => getEnumKey(useId) !== '2' },
    { ...deleteButton, isShown: ({ useId, hasChain }) => getEnumKey(useId) !== '2' && getEnumKey(hasChain) !== '1' },
  ],
} satisfies ListKind

/** The list of wholesale customers. */
export default class extends DocumentListMixin {
  static readonly kind: ListKind = kind

  protected override getOptionLists(content: { optionData?: object }) {
    return super.getOptionLists(content.optionData ?? {})
  }
}
