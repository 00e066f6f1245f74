import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '库存初始单',
  voucherType: 'SL_STOCK_INIT',
  priceKind: 'COST_PRICE',
  fields: [documentNo(), organisationField('初始机构'), warehouseField('初始仓库')],
  rows: [place('初始机构'), countAndAmount()],
} satisfies ListKind
