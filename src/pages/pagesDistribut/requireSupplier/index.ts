import { amountTotal, countTotal, type ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, field, paid, place, reconciled, supplier } from '@/lists/card-rows'
import { centreField, documentNo, storeField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '供配入库单',
  voucherType: 'SL_SUPPLIER_DELIVERY_IN',
  priceKind: 'DELIVERY_PRICE',
  fields: [
    documentNo(),
    centreField,
    storeField('入库机构', true),
    warehouseField('入库仓库'),
    supplierField({ types: '' }),
  ],
  rows: [
    supplier,
    field('配送中心', 'centreName'),
    place('入库机构'),
    day('入库日期'),
    countAndAmount('数量金额', 'count', 'deliveryAmount'),
    { label: '对账结算', words: row => [reconciled(row), paid(row)] },
  ],
  totals: [countTotal(), amountTotal(undefined, 'deliveryAmount')],
} satisfies ListKind
