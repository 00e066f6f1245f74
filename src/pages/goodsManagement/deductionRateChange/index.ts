import { getEnumKey } from '@/common/voucher'
import { approvedState, inReviewState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { supplierRow } from '@/lists/card-rows'
import { ALL_SUPPLIER_TYPES } from '@/select-model'
import { createDocumentNumberField, createOrganisationField, createSupplierField } from '@/select-model/search-fields'

export default {
  title: '商品扣率变更单',
  voucherType: 'SL_SUPPLIER_POINT_CHANGE',
  priceKind: null,
  fields: [
    createDocumentNumberField('keyword'),
    createOrganisationField('调价机构'),
    createSupplierField({ types: ALL_SUPPLIER_TYPES }),
  ],
  states: [unapprovedState, approvedState, inReviewState],
  rows: [
    supplierRow,
    { label: '供应商类型', text: row => (row.supplierType as { text?: string } | undefined)?.text },
    { label: '变更机构', text: row => (getEnumKey(row.orgRange) === '1' ? row.merchantName : '全部机构') },
  ],
  totals: [],
} satisfies ListKind
