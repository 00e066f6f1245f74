import { countTotal, type ListKind } from '@/documents/list/list-kind'
import { dateRow, organisationRow, quantityRow, textRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '提货核销',
  voucherType: 'SL_SALE_TAKE_VOUCHER',
  priceKind: null,
  fields: [
    documentNumberField(),
    { key: 'saleNo', placeholder: '请输入销售单号' },
    organisationField('提货机构', { folded: true }),
    warehouseField('提货仓库'),
  ],
  stateHint: null,
  rows: [
    organisationRow('提货机构'),
    textRow('销售单号', 'saleVoucherNo'),
    dateRow('销售日期', 'saleTime'),
    dateRow('核销日期'),
    quantityRow('商品数量'),
  ],
  totals: [countTotal()],
} satisfies ListKind
