import { countTotal, type ListKind } from '@/documents/list/list-kind'
import { day, field, place, quantity } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '提货核销',
  voucherType: 'SL_SALE_TAKE_VOUCHER',
  priceKind: null,
  fields: [
    documentNo(),
    { key: 'saleNo', placeholder: '请输入销售单号' },
    organisationField('提货机构', { folded: true }),
    warehouseField('提货仓库'),
  ],
  stateHint: null,
  rows: [
    place('提货机构'),
    field('销售单号', 'saleVoucherNo'),
    day('销售日期', 'saleTime'),
    day('核销日期'),
    quantity('商品数量'),
  ],
  totals: [countTotal()],
} satisfies ListKind
