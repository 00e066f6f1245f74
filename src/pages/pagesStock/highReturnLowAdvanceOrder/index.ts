import { countFormat, money } from '@/common/number-format'
import { audited, countTotal, type ListKind, noAudit, voided } from '@/documents/list/list-kind'
import { organisationRow, supplier } from '@/lists/card-rows'
import { documentNumberField, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '高退低进单',
  voucherType: 'SL_HIGH_RETURN_LOW_ADVANCE',
  priceKind: null,
  fields: [
    documentNumberField(),
    supplierField(),
    organisationField('组织机构', { title: '入库机构' }),
    warehouseField('目标仓库'),
  ],
  states: [noAudit, audited, voided],
  totals: [countTotal()],
  rows: [
    supplier,
    organisationRow('组织机构'),
    { label: '商品数量', text: row => countFormat(row.count) },
    { label: '高退金额', text: row => money(row.outAmount), strong: true },
    { label: '低入金额', text: row => money(row.inAmount), strong: true },
  ],
} satisfies ListKind
