import type { ListKind } from '@/documents/list/list-kind'
import {
  countAndAmountRow,
  dateRow,
  getPaymentWord,
  getReconciliationWord,
  organisationRow,
  supplier,
} from '@/lists/card-rows'
import {
  centreField,
  documentNumberField,
  storeField,
  supplierField,
  warehouseField,
} from '@/select-model/search-fields'

export default {
  title: '供配退货单',
  voucherType: 'SL_SUPPLIER_DELIVERY_OUT',
  /** The list shows what the supplier owes for the returned products. The editor shows what the centre owes for them. */
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNumberField(),
    centreField,
    storeField('退货机构', true),
    warehouseField('退货仓库'),
    supplierField(),
  ],
  rows: [
    supplier,
    organisationRow('退货机构'),
    dateRow('退货日期'),
    countAndAmountRow(),
    { label: '对账状态', words: row => [getReconciliationWord(row)] },
    { label: '结算状态', words: row => [getPaymentWord(row)] },
  ],
} satisfies ListKind
