import { countFormat, formatAmount } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { parseSourceDocuments } from '@/documents/editor/source-documents'
import { createAmountTotal, createCountTotal, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { centreRow, createOrganisationCardRow } from '@/lists/card-rows'
import { DISTRIBUTION_CENTRE } from '@/select-model'
import {
  createOptionField,
  createOrganisationField,
  createStoreField,
  createWarehouseField,
  enabledOnlyOptions,
} from '@/select-model/search-fields'
import { acceptanceStateRow, createPaymentRow, reconciliationRow } from '../delivery-list'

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
    { textKey: 'no', placeholder: '请输入配送编号' },
    // unlike other searches for deliveries, this one sends the centre's name as `centreName`
    createOrganisationField(
      '配送中心',
      { ...enabledOnlyOptions, keyPrefix: 'centre', isHiddenWhenCollapsed: true },
      { orgType: DISTRIBUTION_CENTRE },
    ),
    createWarehouseField('配送仓库', { keyPrefix: 'centreWarehouse', organisationKey: 'centreId', enabledOnly: true }),
    { ...createStoreField('要货门店', { enabledOnly: true }), isHiddenWhenCollapsed: false },
    createWarehouseField('要货仓库', { enabledOnly: true }),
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
