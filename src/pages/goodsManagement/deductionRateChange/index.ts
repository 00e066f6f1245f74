import { getEnumKey } from '@/common/voucher'
import { audited, inReview, type ListKind, noAudit } from '@/documents/list/list-kind'
import { supplier } from '@/lists/card-rows'
import { documentNumberField, organisationField, supplierField } from '@/select-model/search-fields'

export default {
  title: '商品扣率变更单',
  voucherType: 'SL_SUPPLIER_POINT_CHANGE',
  priceKind: null,
  fields: [documentNumberField('keyword'), organisationField('调价机构'), supplierField({ types: '' })],
  states: [noAudit, audited, inReview],
  rows: [
    supplier,
    { label: '供应商类型', text: row => (row.supplierType as { text?: string } | undefined)?.text },
    { label: '变更机构', text: row => (getEnumKey(row.orgRange) === '1' ? row.merchantName : '全部机构') },
  ],
  totals: [],
} satisfies ListKind
