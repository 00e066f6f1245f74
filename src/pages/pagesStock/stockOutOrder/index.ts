import type { ListKind } from '@/documents/list/list-kind'
import {
  createDateCardRow,
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  getPaymentStatus,
  getReconciliationStatus,
  supplierRow,
} from '@/lists/card-rows'
import {
  createDocumentNumberField,
  createOrganisationField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'

export default {
  title: '采购退货单',
  voucherType: 'SL_STORE_OUT',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    createSupplierField(),
    createOrganisationField('退货机构'),
    createWarehouseField('退货仓库'),
  ],
  statePlaceholder: '请选择状态',
  rows: [
    supplierRow,
    createOrganisationCardRow('退货机构'),
    createDateCardRow('退货日期'),
    createQuantityAmountCardRow(),
    { label: '对账状态', getStatusLabels: row => [getReconciliationStatus(row)] },
    { label: '结算状态', getStatusLabels: row => [getPaymentStatus(row)] },
  ],
} satisfies ListKind
