/** The properties in which document types differ. A type that isn't declared anywhere works as well, with defaults. */

import type { StockChange } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'

export interface StoredDocument {
  id: string
  type: string
  voucher: Row
  details: Row[]
  logs: { operatorName: string; updateAt: string; auditResult: number; refuseReason: string }[]
  /** The id of the background task that is saving or approving the document. */
  taskId?: string
}

/** The functions of the document store that document types can use. */
export interface DocumentAccess {
  readonly now: () => Date
  getDocumentsOfType(type: string): ReadonlyMap<string, StoredDocument>
  getDocument(id: unknown, type: unknown): StoredDocument
  /** Finds a document that can still be used to create another one, such as an order for a receipt. Throws if it can't. */
  getAvailableDocument(id: unknown): StoredDocument
}

/** The texts of enumerated fields, by field and key: `{ state: { AUDIT: '已审核' } }`. */
export type EnumTexts = Readonly<Record<string, Readonly<Record<string, string>>>>

/** The rules for source documents: documents that can be used once to create another one, as an order is used for a receipt. */
export interface SourceRules {
  isAvailable: (voucher: Row) => boolean
  /** Returns the error message if the document is no longer available. */
  getErrorMessage: (no: unknown) => string
  /** Returns the header fields that change in the source document when the new document is saved. */
  getSavedFields?: (newVoucher: Row) => Row
  /** Returns the header fields that change in the source document when the new document is approved. */
  getApprovedFields: (newVoucher: Row) => Row
}

/** The rules for orders: an order can't be used again after the approval of its receipt. */
export const orderSourceRules: SourceRules = {
  isAvailable: ({ useState }) => !useState,
  getErrorMessage: no => `订货单【${no}】已入库`,
  getApprovedFields: () => ({ useState: 1 }),
}

/** A step that follows a document's approval, such as an acceptance, a review or the work on a task. */
export interface Step {
  /**
   * The header field with the progress, such as `confirmState`. The step changes it from one of the values in `fromStates` to `toState`.
   */
  field: string
  fromStates: readonly string[]
  toState: string | ((stored: StoredDocument) => string)
  /** The error message if the progress is none of the values in `fromStates`. */
  errorMessage: string
  /** Returns other header fields that the step sets, such as who has accepted the document. */
  getStepFields?: (employeeName: string, time: string) => Row
}

export interface DocumentType {
  /** The letters before the fifteen digits of a document number. */
  prefix: string
  /** The settings that the app receives. All values are strings, except lists. */
  settings?: Row
  /** Returns additional header fields of a new document. */
  getInitialHeader?: (now: Date) => Row
  /** Returns additional header fields of the n-th example document. `time` is when it was created. */
  getExampleHeader?: (n: number, time: Date, merchantId: string, documents: DocumentAccess) => Row
  /** Creates the lines of an example document, if they aren't ordinary product lines. `count` is the planned number of lines. */
  createExampleLines?: (documents: DocumentAccess, voucher: Row, count: number) => Row[]
  /** Returns additional fields for a line of an example document. */
  getExampleLineFields?: (line: Row, n: number, voucher: Row) => Row
  /** Returns line fields that are updated whenever the document is loaded, such as the current stock. */
  getCurrentLineFields?: (line: Row, voucher: Row) => Row
  /** Converts a header that the app has sent to the format in which it is stored. */
  toStoredHeader?: (voucher: Row) => Row
  /**
   * Runs before the last approval of a document. Throws if the approval isn't allowed. Otherwise, changes other data that depends on the
   * document, such as prices.
   */
  beforeApproval?: (stored: StoredDocument, documents: DocumentAccess) => void
  /**
   * How an approval changes the stock. The keys are header fields with the id of a warehouse. If there is a step `confirm`, products with
   * the value "accepted" only arrive at that step.
   */
  stock?: Readonly<Record<string, StockChange>>
  /** Calculates totals of the header that differ from the usual ones. */
  getOwnTotals?: (lines: readonly Row[]) => Row
  /** Returns header fields that an approval sets. */
  getApprovalFields?: (voucher: Row) => Row
  /** Header fields that are stored, but null when the app loads the document. */
  hiddenFields?: readonly string[]
  /** The options for the screen's pickers. The app receives them with each document and from "voucher/vouchers/optionData". */
  options?: Row
  /** Returns additional options for a stored document, such as the orders that were used to create it. */
  getDocumentOptions?: (voucher: Row, documents: DocumentAccess) => Row
  /** The texts of enumerated fields that differ from the usual ones. */
  texts?: EnumTexts
  /**
   * For lists that only show one side of a transfer, such as the documents that the user's organisation has sent: the header field with the
   * organisation on that side, for each value of the list's parameter `type`.
   */
  sideFields?: Readonly<Record<string, string>>
  /** The header field with the warehouse that the products leave, if it is neither `transferOutId` nor `warehouseId`. */
  sourceWarehouseField?: string
  /** The header field with the source documents from which this one was created: an id or a list, which may be a JSON string. */
  sourceField?: string
  /** The rules for using documents of this type as sources. Without them, each document can be used any number of times. */
  sourceRules?: SourceRules
  /** Whether an approved document can still be changed, because users are still working on it. */
  isStillEditable?: (voucher: Row) => boolean
  /** The steps after the approval, by the last part of their path, such as "confirm" or "startPicking". */
  steps?: Readonly<Record<string, Step>>
  /** Returns the result of a background task that has saved or approved a document, if it differs from the usual { order, details }. */
  getTaskResult?: (order: Row, details: readonly Row[]) => Row
}
