import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '报损出库单',
  voucherType: 'SL_BAO_SUN_OUT',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('报损机构'), warehouseField('报损仓库')],
  rows: [place('报损机构'), day('报损日期'), countAndAmount()],
} satisfies ListKind
