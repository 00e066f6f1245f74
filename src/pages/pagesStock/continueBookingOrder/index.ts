import { amountTotal, audited, countTotal, type ListKind, noAudit, voided } from '@/documents/list/list-kind'
import { acceptance, countAndAmount, place, supplier } from '@/lists/card-rows'
import { documentNo, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '永续订货单',
  voucherType: 'SL_PURCHASE_SUSTAINABLE_ORDER',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNo(),
    supplierField(),
    organisationField('订货机构', { placeholder: '选择订货机构' }),
    warehouseField('订货仓库', { title: '订货仓库' }),
  ],
  states: [noAudit, audited, voided],
  stateHint: '选择单据状态',
  totals: [countTotal('数量'), amountTotal('金额')],
  rows: [supplier, place('订货机构'), countAndAmount(), acceptance('good')],
} satisfies ListKind
