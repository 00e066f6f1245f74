import { amountTotal, countTotal, type ListKind } from '@/documents/list/list-kind'
import {
  countAndAmountRow,
  dateRow,
  getPaymentWord,
  getReconciliationWord,
  organisationRow,
  supplier,
  textRow,
} from '@/lists/card-rows'
import {
  centreField,
  documentNumberField,
  storeField,
  supplierField,
  warehouseField,
} from '@/select-model/search-fields'

export default {
  title: '供配入库单',
  voucherType: 'SL_SUPPLIER_DELIVERY_IN',
  priceKind: 'DELIVERY_PRICE',
  fields: [
    documentNumberField(),
    centreField,
    storeField('入库机构', true),
    warehouseField('入库仓库'),
    supplierField({ types: '' }),
  ],
  rows: [
    supplier,
    textRow('配送中心', 'centreName'),
    organisationRow('入库机构'),
    dateRow('入库日期'),
    countAndAmountRow('数量金额', 'count', 'deliveryAmount'),
    { label: '对账结算', words: row => [getReconciliationWord(row), getPaymentWord(row)] },
  ],
  totals: [countTotal(), amountTotal(undefined, 'deliveryAmount')],
} satisfies ListKind
