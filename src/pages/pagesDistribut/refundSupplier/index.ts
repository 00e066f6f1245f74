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
  centreField,
  createDocumentNumberField,
  createStoreField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'

export default {
  title: '供配退货单',
  voucherType: 'SL_SUPPLIER_DELIVERY_OUT',
  /** The list shows the supplier's amounts, which count as purchase prices. The editor shows the distribution centre's amounts instead. */
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    centreField,
    createStoreField('退货机构', { offersAllStores: true }),
    createWarehouseField('退货仓库'),
    createSupplierField(),
  ],
  rows: [
    supplierRow,
    createOrganisationCardRow('退货机构'),
    createDateCardRow('退货日期'),
    createQuantityAmountCardRow(),
    { label: '对账状态', getStatusLabels: row => [getReconciliationStatus(row)] },
    { label: '结算状态', getStatusLabels: row => [getPaymentStatus(row)] },
  ],
} satisfies ListKind
