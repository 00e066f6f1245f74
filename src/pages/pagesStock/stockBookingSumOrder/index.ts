import { audited, inReview, type ListKind, noAudit } from '@/documents/list/list-kind'
import { countAndAmountRow, organisationRow, textRow } from '@/lists/card-rows'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export default {
  title: '订货采集单',
  voucherType: 'SL_PURCHASE_COLLECT',
  priceKind: 'PURCHASE_PRICE',
  fields: [
    documentNumberField(),
    { key: 'title', placeholder: '请输入单据摘要', icon: 'icondingdan', folded: true },
    organisationField('采集机构'),
    warehouseField('采集仓库'),
  ],
  states: [noAudit, audited, inReview],
  rows: [textRow('单据摘要', 'title'), organisationRow('采集机构'), countAndAmountRow()],
} satisfies ListKind
