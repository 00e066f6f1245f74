import { getEnumKey } from '@/common/voucher'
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
  title: '采购入库单',
  voucherType: 'SL_STORE_IN',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    createSupplierField(),
    createOrganisationField('入库机构'),
    createWarehouseField('入库仓库'),
  ],
  rows: [
    supplierRow,
    createOrganisationCardRow('入库机构'),
    createDateCardRow('入库日期'),
    createQuantityAmountCardRow(),
    {
      label: '对账结算',
      getStatusLabels: row => [getReconciliationStatus(row), getPaymentStatus(row)],
      isShown: row => getEnumKey(row.state) !== 'ZUOFEI',
    },
  ],
} satisfies ListKind
