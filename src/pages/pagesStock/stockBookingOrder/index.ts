import { createAmountTotal, createCountTotal, type ListKind } from '@/documents/list/list-kind'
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
  title: '采购订货单',
  voucherType: 'SL_PURCHASE_ORDER',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    createSupplierField(),
    createOrganisationField('订货机构', { placeholder: '选择订货机构' }),
    createWarehouseField('订货仓库', { title: '订货仓库' }),
  ],
  statePlaceholder: '选择单据状态',
  totals: [createCountTotal('数量'), createAmountTotal('金额')],
  rows: [
    supplierRow,
    createOrganisationCardRow('订货机构'),
    createQuantityAmountCardRow(),
    createReceiptStateCardRow('danger'),
  ],
} satisfies ListKind
