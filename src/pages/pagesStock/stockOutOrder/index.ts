import type { ListKind } from '@/documents/list/list-kind'
import {
  countAndAmountRow,
  dateRow,
  getPaymentWord,
  getReconciliationWord,
  organisationRow,
  supplier,
} from '@/lists/card-rows'
import { documentNumberField, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '采购退货单',
  voucherType: 'SL_STORE_OUT',
  priceKind: 'PURCHASE_PRICE',
  fields: [documentNumberField(), supplierField(), organisationField('退货机构'), warehouseField('退货仓库')],
  stateHint: '请选择状态',
  rows: [
    supplier,
    organisationRow('退货机构'),
    dateRow('退货日期'),
    countAndAmountRow(),
    { label: '对账状态', words: row => [getReconciliationWord(row)] },
    { label: '结算状态', words: row => [getPaymentWord(row)] },
  ],
} satisfies ListKind
