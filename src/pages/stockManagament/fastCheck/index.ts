import { approvedState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '快速盘点单',
  voucherType: 'SL_QUICK_INVENTORY',
  priceKind: 'COST_PRICE',
  fields: [createDocumentNumberField('keyword'), createOrganisationField('盘点机构'), createWarehouseField('盘点仓库')],
  states: [unapprovedState, approvedState],
  rows: [createOrganisationCardRow('盘点机构'), createQuantityAmountCardRow()],
} satisfies ListKind
