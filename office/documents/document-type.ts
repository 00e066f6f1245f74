/** The properties in which document types differ. Types that no feature declares work too, with defaults. */

import type { StockChange } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'

export interface StoredDocument {
  id: string
  type: string
  voucher: Row
  details: Row[]
  logs: { operatorName: string; updateAt: string; auditResult: number; refuseReason: string }[]
  /** The id of the server task that is changing the document. */
  taskId?: string
}

/** The part of a desk's document store that the functions of a document type can use. */
export interface DocumentAccess {
  readonly now: () => Date
  ofType(type: string): ReadonlyMap<string, StoredDocument>
  find(id: unknown, type: unknown): StoredDocument
  /** Finds a document from which another one can still be made. Throws if it was used before. */
  findAvailable(id: unknown): StoredDocument
}

/** The texts of enumerated fields, by field and key. */
export type EnumTexts = Readonly<Record<string, Readonly<Record<string, string>>>>

/** Rules for documents from which another one can be made. Each document can be used only once. */
export interface SourceRules {
  isAvailable: (voucher: Row) => boolean
  /** The error message if the document was used before. */
  getErrorMessage: (no: unknown) => string
  /** Header fields that change in this document when the new one is saved. */
  getSavedFields?: (by: Row) => Row
  /** Header fields that change in this document when the new one is approved. */
  getApprovedFields: (by: Row) => Row
}

/** The rules for orders: an approved receipt uses up its order. */
export const orderSourceRules: SourceRules = {
  isAvailable: ({ useState }) => !useState,
  getErrorMessage: no => `订货单【${no}】已入库`,
  getApprovedFields: () => ({ useState: 1 }),
}

/** A step that follows a document's approval, such as an acceptance, a review or the work on a task. */
export interface Step {
  /** The header field that contains the progress, such as `confirmState`. */
  field: string
  from: readonly string[]
  to: string | ((stored: StoredDocument) => string)
  /** The error message if the progress is none of those in `from`. */
  errorMessage: string
  /** Returns further header fields that the step sets, such as who has accepted the document. */
  getStepFields?: (by: string, time: string) => Row
}

export interface DocumentType {
  /** The letters before the fifteen digits of a document number. */
  prefix: string
  /** Settings as the server sends them. All values are texts, except lists. */
  settings?: Row
  /** Returns additional header fields of a new document. */
  getInitialHeader?: (now: Date) => Row
  /** Returns additional header fields of the n-th example document. */
  getExampleHeader?: (n: number, now: Date, merchantId: string, documents: DocumentAccess) => Row
  /** Creates the lines of an example document, if they aren't ordinary product lines. `count` is the planned number of lines. */
  createExampleLines?: (documents: DocumentAccess, voucher: Row, count: number) => Row[]
  /** Returns additional fields for a line of an example document. */
  getExampleLineFields?: (line: Row, n: number, voucher: Row) => Row
  /** Returns line fields that are updated whenever the document is loaded, such as the current stock. */
  getCurrentLineFields?: (line: Row, voucher: Row) => Row
  /** Converts a header from the format in which the app sends it to the one in which it is stored. */
  toStoredHeader?: (voucher: Row) => Row
  /** Runs before a document is approved. Throws if the approval isn't allowed, and changes other data that depends on the document. */
  approve?: (stored: StoredDocument, documents: DocumentAccess) => void
  /**
   * What an approval does to the stock, by the header field with the warehouse. If the type has a step `confirm`, 'accepted' waits for it.
   */
  stock?: Readonly<Record<string, StockChange>>
  /** Calculates header totals that differ from the usual ones. */
  getOwnTotals?: (lines: readonly Row[]) => Row
  /** Returns header fields that an approval sets. */
  getApprovalFields?: (voucher: Row) => Row
  /** Header fields that are stored, but null when the app loads the document. */
  hiddenFields?: readonly string[]
  /** The options for the screen's choices. Both "voucher/vouchers/optionData" and the loaded document contain them. */
  options?: Row
  /** Returns additional options for a stored document, such as the documents that it was made from. */
  getDocumentOptions?: (voucher: Row, documents: DocumentAccess) => Row
  /** Texts of enumerated fields that differ from the usual ones. */
  texts?: EnumTexts
  /**
   * A list can ask for the documents in which the user's organisation is on one side, such as the sender's. For each value of its parameter
   * `type`, this is the header field with the organisation on that side.
   */
  sideFields?: Readonly<Record<string, string>>
  /** The header field with the warehouse that the products leave, if that is neither `transferOutId` nor `warehouseId`. */
  sourceWarehouseField?: string
  /** The header field that names the documents from which this one was made. It contains an id or a list, which may be a JSON text. */
  sourceField?: string
  sourceRules?: SourceRules
  /** Whether an approved document can still be changed, because somebody is working on it. */
  isStillEditable?: (voucher: Row) => boolean
  /** The steps after the approval, by the last part of their path, such as "confirm" or "startPicking". */
  steps?: Readonly<Record<string, Step>>
  /** Returns the result of a server task that has saved or approved a document, if it isn't { order, details }. */
  getTaskResult?: (order: Row, details: readonly Row[]) => Row
}
