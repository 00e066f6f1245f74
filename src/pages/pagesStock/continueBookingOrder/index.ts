import {
  approvedState,
  createAmountTotal,
  createCountTotal,
  type ListKind,
  unapprovedState,
  voidState,
} from '@/documents/list/list-kind'
import {
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  createReceiptStateCardRow,
  supplierRow,
} from '@/lists/card-rows'
import {
  createDocumentNumberField,
  createOrganisationField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'

export default {
  title: '永续订货单',
  voucherType: 'SL_PURCHASE_SUSTAINABLE_ORDER',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    createSupplierField(),
    createOrganisationField('订货机构', { placeholder: '选择订货机构' }),
    createWarehouseField('订货仓库', { title: '订货仓库' }),
  ],
  states: [unapprovedState, approvedState, voidState],
  statePlaceholder: '选择单据状态',
  totals: [createCountTotal('数量'), createAmountTotal('金额')],
  rows: [
    supplierRow,
    createOrganisationCardRow('订货机构'),
    createQuantityAmountCardRow(),
    createReceiptStateCardRow('good'),
  ],
} satisfies ListKind
