import { amountTotal, audited, countTotal, noAudit, voided } from '@/documents/list/list-kind'
import { countAndAmountRow, organisationRow, textRow } from '@/lists/card-rows'
import { centreField, documentNumberField, optionField, storeField, warehouseField } from '@/select-model/search-fields'

const platforms = [
  { text: '管理后台', value: 'PC' },
  { text: '手机助手', value: 'XCX' },
  { text: '单据生成', value: 'VOUCHER' },
]

/** Returns what the two lists of store requests have in common. `requestWord` is "要货" (for deliveries) or "退货" (for returns). */
export const requestList = (requestWord: string) => ({
  priceKind: 'DELIVERY_PRICE' as const,
  fields: [
    documentNumberField(),
    centreField,
    storeField(`${requestWord}门店`),
    warehouseField(`${requestWord}仓库`, { title: `${requestWord}仓库` }),
    optionField('单据来源', platforms, { name: 'platform' }),
  ],
  states: [noAudit, audited, voided],
  rows: [organisationRow(`${requestWord}门店`), textRow('配送中心', 'centreName'), countAndAmountRow()],
  totals: [countTotal('数量'), amountTotal('金额')],
})
