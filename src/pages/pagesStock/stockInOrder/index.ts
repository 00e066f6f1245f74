import { keyOf } from '@/common/voucher'
import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, paid, place, reconciled, supplier } from '@/lists/card-rows'
import { documentNo, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '采购入库单',
  voucherType: 'SL_STORE_IN',
  priceKind: 'PURCHASE_PRICE',
  fields: [documentNo(), supplierField(), organisationField('入库机构'), warehouseField('入库仓库')],
  rows: [
    supplier,
    place('入库机构'),
    day('入库日期'),
    countAndAmount(),
    { label: '对账结算', words: row => [reconciled(row), paid(row)], shown: row => keyOf(row.state) !== 'ZUOFEI' },
  ],
} satisfies ListKind
