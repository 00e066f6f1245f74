import { getEnumKey } from '@/common/voucher'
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
  title: '采购入库单',
  voucherType: 'SL_STORE_IN',
  priceKind: 'PURCHASE_PRICE',
  fields: [documentNumberField(), supplierField(), organisationField('入库机构'), warehouseField('入库仓库')],
  rows: [
    supplier,
    organisationRow('入库机构'),
    dateRow('入库日期'),
    countAndAmountRow(),
    {
      label: '对账结算',
      words: row => [getReconciliationWord(row), getPaymentWord(row)],
      isShown: row => getEnumKey(row.state) !== 'ZUOFEI',
    },
  ],
} satisfies ListKind
