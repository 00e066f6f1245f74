import { DateHelper, type DateValue, today } from '@/common/date-helper'
import { amountFormat, countFormat, toNumber } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { type DocumentRow, keyOf } from '@/common/voucher'

export type Tone = 'faint' | 'good' | 'warning' | 'danger' | 'busy'

export interface Word {
  text: string
  tone: Tone
}

/** One line of a card: a caption and its value, or words in colours of their own. */
export interface CardRow {
  label: string
  /** `kind` is that of the documents' prices. */
  text?: (row: DocumentRow, kind: PriceKind | null) => unknown
  words?: (row: DocumentRow) => readonly (Word | undefined)[]
  /** It tells how the document stands: a document's own card says it beside the number, where the eye looks first. */
  state?: boolean
  /** The figures that the eye looks for first. */
  strong?: boolean
  /** Two such lines share one. */
  half?: boolean
  /** To be read to its end, on as many lines as that takes. */
  whole?: boolean
  shown?: (row: DocumentRow) => boolean
  /** Shows what its words stand for, where they stand for more. */
  tell?: (row: DocumentRow) => (() => unknown) | undefined
}

export const field = (label: string, key: string): CardRow => ({ label, text: row => row[key] })

export const supplier = field('供应商', 'supplierName')

/** A name, and in brackets what lies within it, if anything is known of that. */
export const within = (name: unknown, part: unknown): string => `${name ?? ''}${part ? `（${part}）` : ''}`

/** The document's organisation with its warehouse. */
export const place = (label: string): CardRow => ({
  label,
  text: row => within(row.merchantName, row.warehouseName),
  whole: true,
})

/** The centre that delivers, or takes back, with its warehouse. */
export const centrePlace: CardRow = {
  label: '配送中心',
  text: row => within(row.centreName, row.centreWarehouseName),
}

export const day = (label: string, key = 'orderTime'): CardRow => ({
  label,
  text: row => (row[key] ? new DateHelper(row[key] as DateValue).format() : ''),
})

export const quantity = (label: string, key = 'count'): CardRow => ({
  label,
  text: row => countFormat(row[key]),
  strong: true,
})

export const countAndAmount = (label = '数量金额', count = 'count', amount = 'amount'): CardRow => ({
  label,
  text: (row, kind) => `${countFormat(row[count])} / ${amountFormat(row[amount], kind)}`,
  strong: true,
})

/** When the document was made, and when it was approved. */
export const times: CardRow = {
  label: '',
  text: ({ operatorTime, checkTime }) => [operatorTime, checkTime].filter(Boolean).join(' / '),
}

const person = (label: string, who: 'operator' | 'check'): CardRow => ({
  label,
  text: row => [row[`${who}Name`], row[`${who}Time`] && `(${row[`${who}Time`]})`].filter(Boolean).join(''),
})
export const madeBy = person('制单', 'operator')
export const checkedBy = person('审核', 'check')

/** A row that says an enumerated field in words; one that the document lacks reads like `missing`. */
export const words = (label: string, key: string, texts: Record<string, Word>, missing = ''): CardRow => ({
  label,
  words: row => [texts[keyOf(row[key]) || missing]],
})

/** How far a document has been checked against the supplier's statement, and how far it has been paid. */
const reconciliation: Record<string, Word> = {
  NORMAL: { text: '未对账', tone: 'faint' },
  SETTLED_PARTIAL: { text: '部分对账', tone: 'warning' },
  SETTLED: { text: '全部对账', tone: 'good' },
}
const settlement: Record<string, Word> = {
  NORMAL: { text: '未结算', tone: 'faint' },
  PAY_PARTIAL: { text: '部分结清', tone: 'warning' },
  SETTLED: { text: '部分结清', tone: 'warning' },
  PAYOFF: { text: '已结清', tone: 'good' },
}
export const reconciled = (row: DocumentRow) => reconciliation[keyOf(row.paymentState)]
export const paid = (row: DocumentRow) => settlement[keyOf(row.paymentSettleState)]

/** Others go on with a document only while it is approved: else there is nothing to tell of how far they have come. */
export const isApproved = ({ state }: DocumentRow): boolean => keyOf(state) === 'AUDIT'

/** Whether there is a delivery, or a return, for a store's request already. */
export const isAnswered = ({ deliveryState, deliveryVouchers }: Partial<DocumentRow>): boolean =>
  keyOf(deliveryState) === 'DELIVERY' || Boolean(deliveryVouchers)

/**
 * Whether an approved order has been taken up by a receipt. It can be until the end of its last day; that a perpetual one
 * has run out is no alarm.
 */
export const acceptance = (expiredTone: Tone): CardRow => ({
  label: '验收状态',
  state: true,
  shown: isApproved,
  words({ useState, validityTime }) {
    if (Number(useState) === 1) return [{ text: '已使用', tone: 'warning' }]
    if (toNumber(useState) !== 0 || !validityTime) return []
    const expired = new DateHelper(validityTime as DateValue).format() < today()
    return [expired ? { text: '已过期', tone: expiredTone } : { text: '未使用', tone: 'faint' }]
  },
})
