import { createCountTotal, type ListKind } from '@/documents/list/list-kind'
import {
  createDateCardRow,
  createOrganisationCardRow,
  createQuantityCardRow,
  createTextCardRow,
} from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '提货核销',
  voucherType: 'SL_SALE_TAKE_VOUCHER',
  priceKind: null,
  fields: [
    createDocumentNumberField(),
    { textKey: 'saleNo', placeholder: '请输入销售单号' },
    createOrganisationField('提货机构', { isHiddenWhenCollapsed: true }),
    createWarehouseField('提货仓库'),
  ],
  hasStateField: false,
  rows: [
    createOrganisationCardRow('提货机构'),
    createTextCardRow('销售单号', 'saleVoucherNo'),
    createDateCardRow('销售日期', 'saleTime'),
    createDateCardRow('核销日期'),
    createQuantityCardRow('商品数量'),
  ],
  totals: [createCountTotal()],
} satisfies ListKind
