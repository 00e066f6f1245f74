import { amountTotal, countTotal, type ListKind } from '@/documents/list/list-kind'
import { acceptanceRow, countAndAmountRow, organisationRow, supplier } from '@/lists/card-rows'
import {
  centreField,
  documentNumberField,
  storeField,
  supplierField,
  warehouseField,
} from '@/select-model/search-fields'
import { states } from '../direct-list'

export default {
  title: '供配订货单',
  voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNumberField(),
    supplierField({ types: '' }),
    centreField,
    // the store stays when the user chooses another centre
    { ...storeField('订货机构'), placeholder: '选择订货机构', within: undefined },
    { ...warehouseField('订货仓库'), isEnabled: values => Boolean(values.centreId) },
  ],
  states,
  stateHint: '选择单据状态',
  totals: [countTotal('数量'), amountTotal('金额')],
  rows: [supplier, organisationRow('订货机构'), countAndAmountRow(), acceptanceRow('danger')],
} satisfies ListKind
