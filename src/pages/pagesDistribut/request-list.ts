import { amountTotal, audited, countTotal, noAudit, voided } from '@/documents/list/list-kind'
import { countAndAmountRow, organisationRow, textRow } from '@/lists/card-rows'
import { centreField, documentNumberField, optionField, storeField, warehouseField } from '@/select-model/search-fields'

const platforms = [
  { text: '管理后台', value: 'PC' },
  { text: '手机助手', value: 'XCX' },
  { text: '单据生成', value: 'VOUCHER' },
]

/** Returns the common part of the lists of store requests, for deliveries ("要货") or returns ("退货"). */
export const requestList = (word: string) => ({
  priceKind: 'DELIVERY_PRICE' as const,
  fields: [
    documentNumberField(),
    centreField,
    storeField(`${word}门店`),
    warehouseField(`${word}仓库`, { title: `${word}仓库` }),
    optionField('单据来源', platforms, { name: 'platform' }),
  ],
  states: [noAudit, audited, voided],
  rows: [organisationRow(`${word}门店`), textRow('配送中心', 'centreName'), countAndAmountRow()],
  totals: [countTotal('数量'), amountTotal('金额')],
})
