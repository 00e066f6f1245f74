import { countFormat, priceFormat } from '@/common/number-format'
import { audited, countTotal, type ListKind, noAudit } from '@/documents/list/list-kind'
import { organisationRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '库存加工单',
  voucherType: 'SL_STOCK_GOODS_PROCESS',
  priceKind: 'COST_PRICE',
  fields: [documentNumberField(), organisationField('组织机构'), warehouseField('成品仓库')],
  states: [noAudit, audited],
  rows: [
    organisationRow('组织机构'),
    {
      label: '成品/原料数量',
      text: row => `${countFormat(row.goodsCount)} / ${priceFormat(row.count, null)}`,
      strong: true,
    },
  ],
  totals: [countTotal('原料合计')],
} satisfies ListKind
