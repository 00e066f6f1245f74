import { approvedState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createOrganisationCardRow, createQuantityCardRow, createTextCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '盘点录入单',
  voucherType: 'SL_CHECK_LR',
  priceKind: null,
  fields: [createDocumentNumberField('keyword'), createOrganisationField('盘点机构'), createWarehouseField('盘点仓库')],
  states: [unapprovedState, approvedState],
  rows: [
    createTextCardRow('盘点批号', 'checkVoucherNo'),
    createOrganisationCardRow('盘点机构'),
    createQuantityCardRow('商品条数', 'detailCount'),
  ],
  totals: [],
} satisfies ListKind
