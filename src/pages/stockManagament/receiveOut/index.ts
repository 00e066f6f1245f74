import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '领用出库单',
  voucherType: 'SL_LING_YONG_OUT',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('领用机构'), warehouseField('领用仓库')],
  rows: [place('领用机构'), day('领用日期'), countAndAmount()],
} satisfies ListKind
