import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmountRow, organisationRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '库存初始单',
  voucherType: 'SL_STOCK_INIT',
  priceKind: 'COST_PRICE',
  fields: [documentNumberField(), organisationField('初始机构'), warehouseField('初始仓库')],
  rows: [organisationRow('初始机构'), countAndAmountRow()],
} satisfies ListKind
