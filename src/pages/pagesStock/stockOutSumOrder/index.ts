import { approvedState, inReviewState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createOrganisationCardRow, createQuantityAmountCardRow, createTextCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '退货采集单',
  voucherType: 'SL_REFUND_COLLECT',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    createDocumentNumberField(),
    { textKey: 'title', placeholder: '请输入单据摘要', icon: 'icondingdan', isHiddenWhenCollapsed: true },
    createOrganisationField('采集机构', {}, {}),
    createWarehouseField('采集仓库'),
  ],
  states: [unapprovedState, approvedState, inReviewState],
  statePlaceholder: '请选择状态',
  rows: [createTextCardRow('单据摘要', 'title'), createOrganisationCardRow('采集机构'), createQuantityAmountCardRow()],
} satisfies ListKind
