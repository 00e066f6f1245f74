import { createAmountTotal, createCountTotal, type ListKind } from '@/documents/list/list-kind'
import {
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  createReceiptStateCardRow,
  supplierRow,
} from '@/lists/card-rows'
import { ALL_SUPPLIER_TYPES } from '@/select-model'
import {
  centreField,
  createDocumentNumberField,
  createStoreField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'
import { statesWithoutReview } from '../direct-list'

export default {
  title: '供配订货单',
  voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    createSupplierField({ types: ALL_SUPPLIER_TYPES }),
    centreField,
    // don't clear the store when the user chooses another centre
    { ...createStoreField('订货机构'), placeholder: '选择订货机构', dependsOn: undefined },
    { ...createWarehouseField('订货仓库'), isEnabled: values => Boolean(values.centreId) },
  ],
  states: statesWithoutReview,
  statePlaceholder: '选择单据状态',
  totals: [createCountTotal('数量'), createAmountTotal('金额')],
  rows: [
    supplierRow,
    createOrganisationCardRow('订货机构'),
    createQuantityAmountCardRow(),
    createReceiptStateCardRow('danger'),
  ],
} satisfies ListKind
