import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, paid, place, reconciled, supplier } from '@/lists/card-rows'
import { documentNo, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '采购退货单',
  voucherType: 'SL_STORE_OUT',
  priceKind: 'PURCHASE_PRICE',
  fields: [documentNo(), supplierField(), organisationField('退货机构'), warehouseField('退货仓库')],
  stateHint: '请选择状态',
  rows: [
    supplier,
    place('退货机构'),
    day('退货日期'),
    countAndAmount(),
    { label: '对账状态', words: row => [reconciled(row)] },
    { label: '结算状态', words: row => [paid(row)] },
  ],
} satisfies ListKind
