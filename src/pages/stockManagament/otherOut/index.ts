import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '其他出库单',
  voucherType: 'SL_OTHER_OUT',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('出库机构'), warehouseField('出库仓库')],
  rows: [place('出库机构'), day('出库日期'), countAndAmount()],
} satisfies ListKind
