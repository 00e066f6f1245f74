import { countFormat, formatAmount } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { parseSourceDocuments } from '@/documents/editor/source-documents'
import { createAmountTotal, createCountTotal, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { centreRow, createOrganisationCardRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { createDeliverySearchFields, createOptionField, enabledOnlyOptions } from '@/select-model/search-fields'
import { acceptanceStateRow, createPaymentRow, reconciliationRow } from '../delivery-list'

/** Returns the usual search fields for deliveries, with small changes to those for the document number, the store and the centre. */
function createAcceptanceSearchFields(): SearchField[] {
  return createDeliverySearchFields('要货', enabledOnlyOptions).map(field => {
    if (field.textKey === 'no') return { ...field, placeholder: '请输入配送编号' }
    // the store
    if (field.idKey === 'orgId') return { ...field, isHiddenWhenCollapsed: false }
    // other searches for deliveries send the centre's name as `centerName`, but this one as `centreName`
    if (field.idKey === 'centreId') return { ...field, textKey: 'centreName' }
    return field
  })
}

const states = [
  { text: '未验收', value: 'NO' },
  { text: '待复审', value: 'RECHECK' },
  { text: '已验收', value: 'FINISH' },
]

export default {
  title: '配送单验收',
  screenTitle: '要货验收管理',
  voucherType: 'SL_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  createPermission: null,
  filters: { state: 'AUDIT', type: 'REQUIRE' },
  fields: [
    ...createAcceptanceSearchFields(),
    createOptionField('验收状态', states, { placeholder: '请输入验收状态', keyPrefix: 'confirmState' }),
  ],
  states: [],
  rows: [
    { label: '要货单号', text: row => parseSourceDocuments(row.applyVouchers)[0]?.no },
    centreRow,
    createOrganisationCardRow('配送门店'),
    {
      label: '单据',
      text: (row, kind) => `${countFormat(row.count)} （${formatAmount(row.amount, kind)}）`,
      isBold: true,
    },
    {
      label: '验收',
      text: (row, kind) => `${countFormat(row.confirmCount)} （${formatAmount(row.confirmAmount, kind)}）`,
      isBold: true,
    },
    reconciliationRow,
    createPaymentRow('已结算'),
    acceptanceStateRow,
  ],
  totals: [createCountTotal('数量'), createAmountTotal('金额')],
  buttons: [
    viewButton,
    {
      ...editButton,
      text: '验收',
      permission: 'check',
      isShown: row => getEnumKey(row.confirmState) === 'NO',
    },
  ],
} satisfies ListKind
