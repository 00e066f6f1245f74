import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, paid, place, reconciled, supplier } from '@/lists/card-rows'
import { centreField, documentNo, storeField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '供配退货单',
  voucherType: 'SL_SUPPLIER_DELIVERY_OUT',
  /** The list shows what the supplier owes for the returned products. The editor shows what the centre owes for them. */
  priceKind: 'PURCHASE_PRICE',
  fields: [documentNo(), centreField, storeField('退货机构', true), warehouseField('退货仓库'), supplierField()],
  rows: [
    supplier,
    place('退货机构'),
    day('退货日期'),
    countAndAmount(),
    { label: '对账状态', words: row => [reconciled(row)] },
    { label: '结算状态', words: row => [paid(row)] },
  ],
} satisfies ListKind
