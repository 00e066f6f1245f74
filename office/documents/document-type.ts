/** What differs from one document type to the next. A type without a row works too, with no settings of its own. */

import type { Move } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'

export interface Stored {
  id: string
  type: string
  voucher: Row
  details: Row[]
  logs: { operatorName: string; updateAt: string; auditResult: number; refuseReason: string }[]
  /** The server task that is working on the document. */
  taskId?: string
}

/** The documents of a desk, as far as the rules of a type look into them. */
export interface Books {
  readonly now: () => Date
  ofType(type: string): ReadonlyMap<string, Stored>
  find(id: unknown, type: unknown): Stored
  /** A document that another one can still be made from. */
  open(id: unknown): Stored
}

/** The texts of enumerated fields, by field and key. */
export type Texts = Readonly<Record<string, Readonly<Record<string, string>>>>

/** What becomes of a document when another one is made from it, which happens once. */
export interface Taken {
  isOpen: (voucher: Row) => boolean
  /** What the user reads who comes too late. */
  refusal: (no: unknown) => string
  /** What its header says as soon as the other one is saved. */
  saved?: (by: Row) => Row
  /** What its header says once the other one is approved. */
  approved: (by: Row) => Row
}

/** An order is used up by what has come in against it. */
export const receivedOnce: Taken = {
  isOpen: ({ useState }) => !useState,
  refusal: no => `订货单【${no}】已入库`,
  approved: () => ({ useState: 1 }),
}

/** What an approved document goes through later on: an acceptance, a review, the work on a task. */
export interface Step {
  /** The field of the header that says how far it has come. */
  field: string
  from: readonly string[]
  to: string | ((stored: Stored) => string)
  /** What the user reads when it isn't this step's turn. */
  refusal: string
  /** What the header says besides, such as who has accepted it. */
  done?: (by: string, time: string) => Row
}

export interface DocumentType {
  /** Stands before the fifteen digits of a number. */
  prefix: string
  /** As the server keeps them: texts, but for lists. */
  settings?: Row
  /** Header fields of a new document beside the usual ones. */
  header?: (now: Date) => Row
  /** Header fields of the n-th example document beside the usual ones. */
  example?: (n: number, now: Date, merchantId: string, books: Books) => Row
  /** An example's lines, where they are no goods; `count` is how many an ordinary document would have. */
  lines?: (books: Books, voucher: Row, count: number) => Row[]
  /** Line fields of an example document beside the usual ones. */
  exampleLine?: (line: Row, n: number, voucher: Row) => Row
  /** What a load says anew of each line, such as what is in stock by now. */
  current?: (line: Row, voucher: Row) => Row
  /** The header as the office keeps it, where that isn't as it was sent. */
  written?: (voucher: Row) => Row
  /** Refuses an audit that the books don't allow, and enters in other documents what follows from it. */
  approve?: (stored: Stored, books: Books) => void
  /** What an approval does to the stock, by the warehouse's field; what is 'accepted' waits for a step `confirm`. */
  stock?: Readonly<Record<string, Move>>
  /** Figures of the header that are worked out in a way of their own. */
  figures?: (lines: readonly Row[]) => Row
  /** What an approval writes into the header. */
  audited?: (voucher: Row) => Row
  /** Header fields that no reply tells, though the office has them. */
  unsaid?: readonly string[]
  /** What "voucher/vouchers/optionData" and a load bring for the screen's choices. */
  options?: Row
  /** What a load of a stored document brings beside them, such as the documents that it was made from. */
  ownOptions?: (voucher: Row, books: Books) => Row
  /** Texts that differ from those of other types. */
  texts?: Texts
  /** For each `type` by which a list names its side: the field of the header with the organisation on that side. */
  sides?: Readonly<Record<string, string>>
  /** The field of the header with the warehouse that the goods leave, where it is neither of the usual ones. */
  leaves?: string
  /** The field of the header that names what this document is made from: an id, or a list, also as a text. */
  madeFrom?: string
  taken?: Taken
  /** Whether an approved document is still being worked on, so that it can be saved. */
  worked?: (voucher: Row) => boolean
  /** By the last part of the address that takes the step, such as "confirm" or "startPicking". */
  steps?: Readonly<Record<string, Step>>
  /** What a finished save or approval by a task brings, where it isn't `order` and `details`. */
  taskResult?: (order: Row, details: readonly Row[]) => Row
}
