import { DateHelper, type DateValue } from '@/common/date-helper'
import { countFormat, money } from '@/common/number-format'
import type { DocumentRow } from '@/components/select-model'

export type Tone = 'faint' | 'good' | 'warning' | 'danger' | 'busy'

/** One line of a card: a caption and a value, which may be a word in a colour of its own. */
export interface CardRow {
  label: string
  text: (row: DocumentRow) => unknown
  tone?: (row: DocumentRow) => Tone | undefined
  /** The figures that the eye looks for first. */
  strong?: boolean
  shown?: (row: DocumentRow) => boolean
}

export const field = (label: string, key: string): CardRow => ({ label, text: row => row[key] })

export const supplier = field('供应商', 'supplierName')

/** The document's organisation with its warehouse. */
export const place = (label: string): CardRow => ({
  label,
  text: row => `${row.merchantName ?? ''}（${row.warehouseName ?? ''}）`,
})

export const day = (label: string, key = 'orderTime'): CardRow => ({
  label,
  text: row => (row[key] ? new DateHelper(row[key] as DateValue).format() : ''),
})

export const countAndAmount = (label = '数量金额', count = countFormat, amount = 'amount'): CardRow => ({
  label,
  text: row => `${count(row.count)} / ${money(row[amount])}`,
  strong: true,
})

/** Who made the document, and when. */
export const madeBy: CardRow = {
  label: '制单',
  text: row => `${row.operatorName ?? ''}( ${row.operatorTime ?? ''} )`,
}
