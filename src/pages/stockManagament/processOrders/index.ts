import { countFormat, formatWithPriceDecimals } from '@/common/number-format'
import { approvedState, createCountTotal, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createOrganisationCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

export default {
  title: '库存加工单',
  voucherType: 'SL_STOCK_GOODS_PROCESS',
  priceKind: 'COST_PRICE',
  fields: [createDocumentNumberField(), createOrganisationField('组织机构'), createWarehouseField('成品仓库')],
  states: [unapprovedState, approvedState],
  rows: [
    createOrganisationCardRow('组织机构'),
    {
      label: '成品/原料数量',
      text: row => `${countFormat(row.goodsCount)} / ${formatWithPriceDecimals(row.count)}`,
      isBold: true,
    },
  ],
  totals: [createCountTotal('原料合计')],
} satisfies ListKind
