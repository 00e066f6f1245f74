import type { Component } from 'vue'
import type { RequestData, ResponseEnvelope, SuccessRule } from '@/common/http'
import { amountFormat, countFormat } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import type { DocumentKind } from '@/documents/editor/voucher-protocol'
import type { CardRow, Tone } from '@/lists/card-rows'
import type { PageReply } from '@/lists/paged-list'
import type { SearchField, SearchValues } from '@/lists/search-form'
import type { Option } from '@/select-model'
import type { DocumentListMixin } from './document-list'

/** A state of documents. Users can search for it, and cards show it as a badge. */
export interface ListState {
  value: string
  text: string
  tone: Tone
}

export const noAudit: ListState = { value: 'NOAUDIT', text: '未审核', tone: 'faint' }
export const audited: ListState = { value: 'AUDIT', text: '已审核', tone: 'good' }
export const inReview: ListState = { value: 'REVIEW', text: '审核中', tone: 'busy' }
export const voided: ListState = { value: 'ZUOFEI', text: '已作废', tone: 'danger' }
export const defaultStates = [noAudit, audited, inReview, voided]

/**
 * A total that is shown with the list: the sum of the field `key`. It covers all rows that match the search if the server sends
 * the sum, otherwise only the loaded rows. With `of`, it is the sum of what `of` returns for each loaded row.
 */
export interface Total {
  label: string
  key: string
  of?: (row: DocumentRow) => unknown
  show: (value: unknown, kind: PriceKind | null) => string
}

export const countTotal = (label = '数量合计'): Total => ({ label, key: 'count', show: countFormat })
export const amountTotal = (label = '金额合计', key = 'amount'): Total => ({ label, key, show: amountFormat })

/** A button on each card. Only users with its permission see it. */
export interface RowButton {
  text: string
  /** The action in the permission code, such as "details" or "update". Empty if no permission is needed. */
  code: string
  danger?: boolean
  /**
   * Whether the button is highlighted as the next step for the row. If no button is, the first one that has no value here and isn't
   * dangerous is highlighted.
   */
  isNextStep?: boolean | ((row: DocumentRow) => boolean)
  isShown?: (row: DocumentRow) => boolean
  run: (page: DocumentListMixin, row: DocumentRow) => unknown
}

const isUnapproved = (row: DocumentRow) => getEnumKey(row.state) === 'NOAUDIT'

export const viewButton: RowButton = {
  text: '查看',
  code: 'details',
  isNextStep: false,
  run: (page, row) => page.showMsg(row.id),
}
export const editButton: RowButton = {
  text: '编辑',
  code: 'update',
  isShown: isUnapproved,
  run: (page, row) => page.addInventory(row.id),
}
export const deleteButton: RowButton = {
  text: '删除',
  code: 'delete',
  danger: true,
  isShown: isUnapproved,
  run: (page, row) => page.handleDelete(row),
}

/** What distinguishes the list of one feature from others. What only one list does belongs in a subclass of `DocumentListMixin`. */
export interface ListKind extends DocumentKind {
  /** The title of the screen. By default `title` followed by "列表". */
  heading?: string
  /** The server path from which the rows are loaded. A row is deleted at this path followed by its id. */
  defUrl?: string
  /** The fields of the search panel. The field for the state and the dates are added after them. */
  fields: readonly SearchField[]
  /** By default saved, approved, in review and void. */
  states?: readonly ListState[]
  /** The placeholder of the field for the state. Null if there is no such field, or if `fields` already contains it. */
  stateHint?: string | null
  /** The field of a row that contains its state. By default `state`. */
  stateKey?: string
  /** The lines of a card, between the document's number and its times. */
  rows: readonly CardRow[]
  totals?: readonly Total[]
  buttons?: readonly RowButton[]
  /** The label of the number of rows, which comes before the totals. Null if it isn't shown. */
  countLabel?: string | null
  /** Whether the number of rows is the server's total, and not the number of loaded rows. */
  showsServerCount?: boolean
  /** Returns the heading of a card. By default the document's number. */
  getCardTitle?: (row: DocumentRow) => string
  /** The last line of a card. By default the times at which the document was created and approved; null for none. */
  footerRow?: CardRow | null
  /** The component that shows a row. By default `DocumentCard`. */
  cardComponent?: Component
  /** The text that is shown while the list is loading. */
  maskText?: string
  /** The label of the button that creates a document. */
  create?: string
  /** The question before a row is deleted. */
  deleteQuestion?: string
  /** The rows to show until the user searches. If this is given, nothing is requested before that. */
  rowsBeforeSearch?: readonly DocumentRow[]
  /** The values required for a search, each with the message to show if it is missing. */
  checks?: readonly (readonly [key: string, message: string])[]
  /** The preset range of days of the first search. By default today; null for records that aren't searched by date. */
  preset?: number | null
  /** The prefix of the feature's permission codes. By default the name of its folder. */
  permissions?: string
  /** The action in the permission code for creating documents. By default "create"; null if none can be created here. */
  creates?: string | null
  /** The path of the editor, either relative to the list's folder or absolute. By default "add". */
  editor?: string
  /**
   * The paths of further editors whose drafts the list also offers, each with the permission code that is needed to continue them,
   * or an empty text. List a path with a query before the same path without one.
   */
  editors?: Readonly<Record<string, string>>

  /**
   * Query parameters of every request, such as `timeType` "check" to search by the date of approval. If they depend on the signed-in
   * user, this must be a getter, because the object is only created once.
   */
  filters?: RequestData
  /** The initial values of the search panel, which a reset restores. */
  values?: SearchValues

  /**
   * Lists of options that search fields and cards use, by their names in the reply of `optionUrl`. They must be `shallowReactive`,
   * so that cards that are already on the screen are updated when the options arrive.
   */
  options?: Readonly<Record<string, Option[]>>
  optionUrl?: string
  /** How to tell whether the request to `optionUrl` has succeeded. By default by the reply's status. */
  optionsJudged?: SuccessRule

  /** Loads a page, for lists with their own kind of request or reply. */
  fetchPage?: (page: number, size: number, query: RequestData) => Promise<PageReply<DocumentRow>>
  /** Deletes a row, for lists with their own request. The message of the reply is shown to the user. */
  remove?: (row: DocumentRow) => Promise<ResponseEnvelope>
}
