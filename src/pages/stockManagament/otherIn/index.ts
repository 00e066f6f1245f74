import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '其他入库单',
  voucherType: 'SL_OTHER_IN',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('入库机构'), warehouseField('入库仓库')],
  rows: [place('入库机构'), day('入库日期'), countAndAmount()],
} satisfies ListKind
