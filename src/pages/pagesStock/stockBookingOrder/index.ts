import { amountTotal, countTotal, type ListKind } from '@/documents/list/list-kind'
import { acceptanceRow, countAndAmountRow, organisationRow, supplier } from '@/lists/card-rows'
import { documentNumberField, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '采购订货单',
  voucherType: 'SL_PURCHASE_ORDER',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNumberField(),
    supplierField(),
    organisationField('订货机构', { placeholder: '选择订货机构' }),
    warehouseField('订货仓库', { title: '订货仓库' }),
  ],
  stateHint: '选择单据状态',
  totals: [countTotal('数量'), amountTotal('金额')],
  rows: [supplier, organisationRow('订货机构'), countAndAmountRow(), acceptanceRow('danger')],
} satisfies ListKind
