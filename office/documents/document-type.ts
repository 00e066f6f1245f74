/** The properties in which document types differ. Types that no feature declares work too, with defaults. */

import type { Move } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'

export interface Stored {
  id: string
  type: string
  voucher: Row
  details: Row[]
  logs: { operatorName: string; updateAt: string; auditResult: number; refuseReason: string }[]
  /** The id of the server task that is changing the document. */
  taskId?: string
}

/** The part of a desk's document store that the functions of a document type can use. */
export interface Books {
  readonly now: () => Date
  ofType(type: string): ReadonlyMap<string, Stored>
  find(id: unknown, type: unknown): Stored
  /** Finds a document from which another one can still be made. Throws if it was used before. */
  open(id: unknown): Stored
}

/** The texts of enumerated fields, by field and key. */
export type Texts = Readonly<Record<string, Readonly<Record<string, string>>>>

/** Rules for documents from which another one can be made. Each document can be used only once. */
export interface Taken {
  isOpen: (voucher: Row) => boolean
  /** The error message if the document was used before. */
  refusal: (no: unknown) => string
  /** Header fields that change in this document when the new one is saved. */
  saved?: (by: Row) => Row
  /** Header fields that change in this document when the new one is approved. */
  approved: (by: Row) => Row
}

/** The rules for orders: an approved receipt uses up its order. */
export const receivedOnce: Taken = {
  isOpen: ({ useState }) => !useState,
  refusal: no => `订货单【${no}】已入库`,
  approved: () => ({ useState: 1 }),
}

/** A step that follows a document's approval, such as an acceptance, a review or the work on a task. */
export interface Step {
  /** The header field that contains the progress, such as `confirmState`. */
  field: string
  from: readonly string[]
  to: string | ((stored: Stored) => string)
  /** The error message if the progress is none of those in `from`. */
  refusal: string
  /** Returns further header fields that the step sets, such as who has accepted the document. */
  done?: (by: string, time: string) => Row
}

export interface DocumentType {
  /** The letters before the fifteen digits of a document number. */
  prefix: string
  /** Settings as the server sends them. All values are texts, except lists. */
  settings?: Row
  /** Returns additional header fields of a new document. */
  header?: (now: Date) => Row
  /** Returns additional header fields of the n-th example document. */
  example?: (n: number, now: Date, merchantId: string, books: Books) => Row
  /** Creates the lines of an example document, if they aren't ordinary product lines. `count` is the planned number of lines. */
  lines?: (books: Books, voucher: Row, count: number) => Row[]
  /** Returns additional fields for a line of an example document. */
  exampleLine?: (line: Row, n: number, voucher: Row) => Row
  /** Returns line fields that are updated whenever the document is loaded, such as the current stock. */
  current?: (line: Row, voucher: Row) => Row
  /** Converts a header from the format in which the app sends it to the one in which it is stored. */
  written?: (voucher: Row) => Row
  /** Runs before a document is approved. Throws if the approval isn't allowed, and changes other data that depends on the document. */
  approve?: (stored: Stored, books: Books) => void
  /**
   * What an approval does to the stock, by the header field with the warehouse. If the type has a step `confirm`, 'accepted' waits for it.
   */
  stock?: Readonly<Record<string, Move>>
  /** Calculates header totals that differ from the usual ones. */
  figures?: (lines: readonly Row[]) => Row
  /** Returns header fields that an approval sets. */
  audited?: (voucher: Row) => Row
  /** Header fields that are stored, but null when the app loads the document. */
  unsaid?: readonly string[]
  /** The options for the screen's choices. Both "voucher/vouchers/optionData" and the loaded document contain them. */
  options?: Row
  /** Returns additional options for a stored document, such as the documents that it was made from. */
  ownOptions?: (voucher: Row, books: Books) => Row
  /** Texts of enumerated fields that differ from the usual ones. */
  texts?: Texts
  /**
   * A list can ask for the documents in which the user's organisation is on one side, such as the sender's. For each value of its parameter
   * `type`, this is the header field with the organisation on that side.
   */
  sides?: Readonly<Record<string, string>>
  /** The header field with the warehouse that the products leave, if that is neither `transferOutId` nor `warehouseId`. */
  leaves?: string
  /** The header field that names the documents from which this one was made. It contains an id or a list, which may be a JSON text. */
  madeFrom?: string
  taken?: Taken
  /** Whether an approved document can still be changed, because somebody is working on it. */
  worked?: (voucher: Row) => boolean
  /** The steps after the approval, by the last part of their path, such as "confirm" or "startPicking". */
  steps?: Readonly<Record<string, Step>>
  /** Returns the result of a server task that has saved or approved a document, if it isn't { order, details }. */
  taskResult?: (order: Row, details: readonly Row[]) => Row
}
