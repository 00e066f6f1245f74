import { countFormat, money } from '@/common/number-format'
import { approvedState, createCountTotal, type ListKind, unapprovedState, voidState } from '@/documents/list/list-kind'
import { createOrganisationCardRow, supplierRow } from '@/lists/card-rows'
import {
  createDocumentNumberField,
  createOrganisationField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'

export default {
  title: '高退低进单',
  voucherType: 'SL_HIGH_RETURN_LOW_ADVANCE',
  priceKind: null,
  fields: [
    createDocumentNumberField(),
    createSupplierField(),
    createOrganisationField('组织机构', { title: '入库机构' }),
    createWarehouseField('目标仓库'),
  ],
  states: [unapprovedState, approvedState, voidState],
  totals: [createCountTotal()],
  rows: [
    supplierRow,
    createOrganisationCardRow('组织机构'),
    { label: '商品数量', text: row => countFormat(row.count) },
    { label: '高退金额', text: row => money(row.outAmount), isBold: true },
    { label: '低入金额', text: row => money(row.inAmount), isBold: true },
  ],
} satisfies ListKind
