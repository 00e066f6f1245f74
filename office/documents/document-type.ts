/** What differs from one document type to the next. A type without a row works too, with no settings of its own. */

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
  /** An example's lines, where they are no goods. */
  lines?: (books: Books) => Row[]
  /** Line fields of an example document beside the usual ones. */
  exampleLine?: (line: Row, n: number, voucher: Row) => Row
  /** Refuses an audit that the books don't allow, and enters in other documents what follows from it. */
  approve?: (stored: Stored, books: Books) => void
  /** Figures of the header that are worked out in a way of their own. */
  figures?: (lines: readonly Row[]) => Row
  /** What an approval writes into the header. */
  audited?: (voucher: Row) => Row
  /** What "voucher/vouchers/optionData" and a load bring for the screen's choices. */
  options?: Row
}
