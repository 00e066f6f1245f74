import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '报溢入库单',
  voucherType: 'SL_BAO_YI_IN',
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField('报溢机构'), warehouseField('报溢仓库')],
  rows: [place('报溢机构'), day('报溢日期'), countAndAmount()],
} satisfies ListKind
