import { DateHelper, type DateValue, getToday } from '@/common/date-helper'
import { countFormat, formatAmount, toNumber } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { type DocumentRow, getEnumKey } from '@/common/voucher'

export type Tone = 'faint' | 'good' | 'warning' | 'danger' | 'busy'

export interface StatusLabel {
  text: string
  tone: Tone
}

/** One line of a document's card in a list: a label with a plain text or with coloured status labels. */
export interface DocumentCardRow {
  label: string
  /** Returns the value to show. Pass the kind of price to `formatAmount`, which hides amounts that the user may not see. */
  text?: (document: DocumentRow, priceKind: PriceKind | null) => unknown
  getStatusLabels?: (document: DocumentRow) => readonly (StatusLabel | undefined)[]
  /** Whether the line shows a state. `DocumentCard` turns such lines into badges beside the document's number. */
  isBadge?: boolean
  /** Whether the value is bold, as quantities and amounts are. */
  isBold?: boolean
  /** Whether half the width is enough, so that two values fit on one line. */
  isHalfWidth?: boolean
  /** Whether to show the whole text instead of cutting it after two lines. */
  showsWholeText?: boolean
  isShown?: (document: DocumentRow) => boolean
  /** Returns a function that shows details when the user taps the value, or undefined if there are no details. */
  getDetailsAction?: (document: DocumentRow) => (() => unknown) | undefined
}

export const createTextCardRow = (label: string, key: string): DocumentCardRow => ({
  label,
  text: document => document[key],
})

export const supplierRow = createTextCardRow('供应商', 'supplierName')

/** Returns a name followed by another one in brackets, such as an organisation with its warehouse. The second name may be missing. */
export const appendNameInBrackets = (name: unknown, addedName: unknown): string =>
  `${name ?? ''}${addedName ? `（${addedName}）` : ''}`

export const createOrganisationCardRow = (label: string): DocumentCardRow => ({
  label,
  text: document => appendNameInBrackets(document.merchantName, document.warehouseName),
  showsWholeText: true,
})

/** Shows the distribution centre of a delivery or return, with its warehouse. */
export const centreRow: DocumentCardRow = {
  label: '配送中心',
  text: document => appendNameInBrackets(document.centreName, document.centreWarehouseName),
}

export const createDateCardRow = (label: string, key = 'orderTime'): DocumentCardRow => ({
  label,
  text: document => (document[key] ? new DateHelper(document[key] as DateValue).format() : ''),
})

export const createQuantityCardRow = (label: string, key = 'count'): DocumentCardRow => ({
  label,
  text: document => countFormat(document[key]),
  isBold: true,
})

/** Returns a line that shows the total quantity and amount of a document, such as "12 / 96.00". */
export const createQuantityAmountCardRow = (
  label = '数量金额',
  countField = 'count',
  amountField = 'amount',
): DocumentCardRow => ({
  label,
  text: (document, priceKind) =>
    `${countFormat(document[countField])} / ${formatAmount(document[amountField], priceKind)}`,
  isBold: true,
})

/** Shows when the document was created and when it was approved. */
export const creationAndApprovalRow: DocumentCardRow = {
  label: '',
  text: ({ operatorTime, checkTime }) => [operatorTime, checkTime].filter(Boolean).join(' / '),
}

const createPersonCardRow = (label: string, prefix: 'operator' | 'check'): DocumentCardRow => ({
  label,
  text: document => {
    const name = document[`${prefix}Name`] || ''
    const time = document[`${prefix}Time`]
    return time ? `${name}(${time})` : name
  },
})
export const creatorRow = createPersonCardRow('制单', 'operator')
export const approverRow = createPersonCardRow('审核', 'check')

/** Returns a line that shows an enum field as a coloured status label. Documents without this field get the label for `defaultValue`. */
export const createStatusCardRow = (
  label: string,
  field: string,
  statusLabels: Record<string, StatusLabel>,
  defaultValue = '',
): DocumentCardRow => ({
  label,
  getStatusLabels(document) {
    const value = getEnumKey(document[field]) || defaultValue
    return [statusLabels[value]]
  },
})

/** Words for how much of a document has been checked against the supplier's statement. */
const reconciliationWords: Record<string, StatusLabel> = {
  NORMAL: { text: '未对账', tone: 'faint' },
  SETTLED_PARTIAL: { text: '部分对账', tone: 'warning' },
  SETTLED: { text: '全部对账', tone: 'good' },
}
/** Words for how much of a document has been paid. */
const paymentWords: Record<string, StatusLabel> = {
  NORMAL: { text: '未结算', tone: 'faint' },
  PAY_PARTIAL: { text: '部分结清', tone: 'warning' },
  SETTLED: { text: '部分结清', tone: 'warning' },
  PAYOFF: { text: '已结清', tone: 'good' },
}
export const getReconciliationStatus = (document: DocumentRow) => reconciliationWords[getEnumKey(document.paymentState)]
export const getPaymentStatus = (document: DocumentRow) => paymentWords[getEnumKey(document.paymentSettleState)]

/** Returns whether a document is approved. Cards only show the progress of approved documents, because only these are processed further. */
export const isApproved = ({ state }: DocumentRow): boolean => getEnumKey(state) === 'AUDIT'

/** Returns whether a store request has already led to a delivery or a return. */
export const hasDeliveryOrReturn = ({ deliveryState, deliveryVouchers }: Partial<DocumentRow>): boolean =>
  getEnumKey(deliveryState) === 'DELIVERY' || Boolean(deliveryVouchers)

/** The values of an order's `useState`. */
const UNUSED = 0
const USED_FOR_RECEIPT = 1

/**
 * Returns a line that says whether an approved order has been used for a receipt, or has expired. Orders that cover many deliveries
 * normally expire, so for these, don't pass a warning colour as `expiredOrderTone`.
 */
export const createReceiptStateCardRow = (expiredOrderTone: Tone): DocumentCardRow => ({
  label: '验收状态',
  isBadge: true,
  isShown: isApproved,
  getStatusLabels({ useState, validityTime }) {
    const state = toNumber(useState)
    if (state === USED_FOR_RECEIPT) return [{ text: '已使用', tone: 'warning' }]
    // an unused order only needs a label if it can expire
    if (state !== UNUSED || !validityTime) return []

    const lastValidDay = new DateHelper(validityTime as DateValue).format()
    const hasExpired = lastValidDay < getToday()
    return [hasExpired ? { text: '已过期', tone: expiredOrderTone } : { text: '未使用', tone: 'faint' }]
  },
})
