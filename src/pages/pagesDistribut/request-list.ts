import {
  approvedState,
  createAmountTotal,
  createCountTotal,
  unapprovedState,
  voidState,
} from '@/documents/list/list-kind'
import { createOrganisationCardRow, createQuantityAmountCardRow, createTextCardRow } from '@/lists/card-rows'
import {
  centreField,
  createDocumentNumberField,
  createOptionField,
  createStoreField,
  createWarehouseField,
} from '@/select-model/search-fields'

const platforms = [
  { text: '管理后台', value: 'PC' },
  { text: '手机助手', value: 'XCX' },
  { text: '单据生成', value: 'VOUCHER' },
]

/** Returns what the two lists of store requests have in common. `labelPrefix` is "要货" (for deliveries) or "退货" (for returns). */
export const createStoreRequestListDefaults = (labelPrefix: string) => ({
  priceKind: 'DELIVERY_PRICE' as const,
  fields: [
    createDocumentNumberField(),
    centreField,
    createStoreField(`${labelPrefix}门店`),
    createWarehouseField(`${labelPrefix}仓库`, { title: `${labelPrefix}仓库` }),
    createOptionField('单据来源', platforms, { keyPrefix: 'platform' }),
  ],
  states: [unapprovedState, approvedState, voidState],
  rows: [
    createOrganisationCardRow(`${labelPrefix}门店`),
    createTextCardRow('配送中心', 'centreName'),
    createQuantityAmountCardRow(),
  ],
  totals: [createCountTotal('数量'), createAmountTotal('金额')],
})
