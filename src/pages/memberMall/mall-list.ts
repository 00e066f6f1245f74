import { shallowReactive } from 'vue'
import { DateHelper, type DateValue } from '@/common/date-helper'
import { money } from '@/common/number-format'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import type { ListKind } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { removeDirectionCharacters } from '@/rules/phone-numbers'
import { type Option, STORE } from '@/select-model'
import { createDocumentNumberField, createOptionField, createOrganisationField } from '@/select-model/search-fields'

/**
 * Options that the server sends: order states, delivery modes, return states and payment states. The mall for members and the mall for
 * wholesale customers share them.
 */
const orderStates = shallowReactive<Option[]>([])
const orderTypes = shallowReactive<Option[]>([])
const refundStates = shallowReactive<Option[]>([])
const payStates = shallowReactive<Option[]>([])

const getOptionText = (options: readonly Option[], value: unknown) =>
  options.find(({ key }) => key === getEnumKey(value))?.text ?? ''

const createOptionRow = (label: string, key: string, options: readonly Option[]): DocumentCardRow => ({
  label,
  isHalfWidth: true,
  text: row => getOptionText(options, row[key]),
})

/** Creates a card row that shows the field `nameKey`, followed by the field `detailKey` in brackets. */
export const createNameRow = (label: string, nameKey: string, detailKey: string): DocumentCardRow => ({
  label,
  text(row) {
    const detail = row[detailKey] ? `（${row[detailKey]}）` : ''
    return [removeDirectionCharacters(row[nameKey]), detail].filter(Boolean).join(' ')
  },
})

const stateRow: DocumentCardRow = {
  label: '单据状态',
  isBadge: true,
  getStatusLabels({ orderState }) {
    const text = getOptionText(orderStates, orderState)
    const isCancelled = getEnumKey(orderState) === 'CANCELLED'
    return [text ? { text, tone: isCancelled ? 'danger' : 'busy' } : undefined]
  },
}

const createTimeRow = (label: string, key: string): DocumentCardRow => ({
  label,
  text: row => (row[key] ? new DateHelper(row[key] as DateValue).format('YYYY-MM-DD HH:mm:ss') : ''),
})

/** Creates the definition of the list with a mall's orders. `numberParameter` is the query parameter for order numbers. */
export const createMallOrderListDefinition = (
  numberParameter: 'no' | 'orderNo',
  extraRows: readonly DocumentCardRow[] = [],
) =>
  ({
    title: '商城订单',
    screenTitle: '商城订单',
    priceKind: null,
    optionLists: { orderStates, orderTypes, refundStates, payStates },
    optionUrl: 'wxmall/wxOrders/optionData',
    fields: [
      createDocumentNumberField(numberParameter),
      createOrganisationField('下单机构', { title: '组织机构', enabledOnly: true }, { orgType: STORE }),
      createOptionField('支付状态', payStates, { keyPrefix: 'payState' }),
      createOptionField('配送方式', orderTypes, { keyPrefix: 'orderType' }),
      createOptionField('单据状态', orderStates),
    ],
    rows: [
      stateRow,
      createTextCardRow('下单机构', 'merchantName'),
      createNameRow('收货人', 'userName', 'userPhone'),
      ...extraRows,
      { label: '支付金额', text: ({ payAmount }: DocumentRow) => money(payAmount), isBold: true },
      createTimeRow('支付时间', 'payTime'),
      { ...createTextCardRow('支付方式', 'payTypes'), isHalfWidth: true },
      createOptionRow('支付状态', 'payState', payStates),
      createOptionRow('配送方式', 'orderType', orderTypes),
      createOptionRow('退货标识', 'refundState', refundStates),
    ],
    // leave out what other lists show by default, such as the button for a new document
    createPermission: null,
    states: [],
    hasStateField: false,
    footerRow: null,
    totals: [],
  }) satisfies ListKind
