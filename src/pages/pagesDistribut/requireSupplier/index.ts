import { createAmountTotal, createCountTotal, type ListKind } from '@/documents/list/list-kind'
import {
  createDateCardRow,
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  createTextCardRow,
  getPaymentStatus,
  getReconciliationStatus,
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

export default {
  title: '供配入库单',
  voucherType: 'SL_SUPPLIER_DELIVERY_IN',
  priceKind: 'DELIVERY_PRICE',
  fields: [
    createDocumentNumberField(),
    centreField,
    createStoreField('入库机构', { offersAllStores: true }),
    createWarehouseField('入库仓库'),
    createSupplierField({ types: ALL_SUPPLIER_TYPES }),
  ],
  rows: [
    supplierRow,
    createTextCardRow('配送中心', 'centreName'),
    createOrganisationCardRow('入库机构'),
    createDateCardRow('入库日期'),
    createQuantityAmountCardRow('数量金额', 'count', 'deliveryAmount'),
    { label: '对账结算', getStatusLabels: row => [getReconciliationStatus(row), getPaymentStatus(row)] },
  ],
  totals: [createCountTotal(), createAmountTotal(undefined, 'deliveryAmount')],
} satisfies ListKind
