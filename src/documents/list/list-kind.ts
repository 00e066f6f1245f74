import type { Component } from 'vue'
import type { RequestData, ResponseEnvelope, SuccessRule } from '@/common/http'
import { countFormat, formatAmount } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import type { DocumentKind } from '@/documents/editor/voucher-protocol'
import type { DocumentCardRow, Tone } from '@/lists/card-rows'
import type { PageReply } from '@/lists/paged-list'
import type { RequiredValue, SearchField, SearchValues } from '@/lists/search-form'
import type { Option } from '@/select-model'
import type { DocumentListMixin } from './document-list'

/** A document state that users can search for, and that cards show as a badge. */
export interface ListState {
  value: string
  text: string
  tone: Tone
}

export const unapprovedState: ListState = { value: 'NOAUDIT', text: '未审核', tone: 'faint' }
export const approvedState: ListState = { value: 'AUDIT', text: '已审核', tone: 'good' }
export const inReviewState: ListState = { value: 'REVIEW', text: '审核中', tone: 'busy' }
export const voidState: ListState = { value: 'ZUOFEI', text: '已作废', tone: 'danger' }
export const defaultStates = [unapprovedState, approvedState, inReviewState, voidState]

/**
 * A total that the list shows: the sum of the field that `key` names or, if `getRowValue` is set, the sum of its results for the loaded
 * rows. If the server sends sums of the fields, they cover all rows that match the search. If not, only the loaded rows are added up.
 */
export interface Total {
  label: string
  key: string
  getRowValue?: (row: DocumentRow) => unknown
  format: (value: unknown, kind: PriceKind | null) => string
}

export const createCountTotal = (label = '数量合计'): Total => ({ label, key: 'count', format: countFormat })
export const createAmountTotal = (label = '金额合计', key = 'amount'): Total => ({ label, key, format: formatAmount })

/** A button on each card. Only users with its permission see it. */
export interface RowButton {
  text: string
  /** The last part of the permission code, such as "details" or "update". Empty if no permission is needed. */
  permission: string
  isDestructive?: boolean
  /**
   * Whether to highlight this button as the next step for the row. If a row has no such button, the list highlights the first button that
   * sets neither `isNextStep` nor `isDestructive`.
   */
  isNextStep?: boolean | ((row: DocumentRow) => boolean)
  isShown?: (row: DocumentRow) => boolean
  run: (page: DocumentListMixin, row: DocumentRow) => unknown
}

const isUnapproved = (row: DocumentRow) => getEnumKey(row.state) === 'NOAUDIT'

export const viewButton: RowButton = {
  text: '查看',
  permission: 'details',
  isNextStep: false,
  run: (page, row) => page.showMsg(row.id),
}
export const editButton: RowButton = {
  text: '编辑',
  permission: 'update',
  isShown: isUnapproved,
  run: (page, row) => page.addInventory(row.id),
}
export const deleteButton: RowButton = {
  text: '删除',
  permission: 'delete',
  isDestructive: true,
  isShown: isUnapproved,
  run: (page, row) => page.handleDelete(row),
}

/** Describes the list of one feature. Behaviour that no other list needs belongs in a subclass of `DocumentListMixin`. */
export interface ListKind extends DocumentKind {
  /** The title of the screen. By default, this is `title` followed by "列表". */
  screenTitle?: string
  /** The server path from which the rows are loaded. The request that deletes a row uses the same path, followed by the row's id. */
  defUrl?: string
  /** The fields of the search panel. The list itself adds a field for the state and one for the dates. */
  fields: readonly SearchField[]
  /** The states that users can search for, and that cards show. By default unapproved, approved, in review and void. */
  states?: readonly ListState[]
  /** Whether the list adds a field for the state to the search panel. By default true. `fields` can contain a field of its own instead. */
  hasStateField?: boolean
  /** The placeholder of the state field that the list adds. */
  statePlaceholder?: string
  /** The name of the field with the state, both in the rows and in the query of a search. By default `state`. */
  stateKey?: string
  /** The lines of a card, between the document's number and its times. */
  rows: readonly DocumentCardRow[]
  totals?: readonly Total[]
  buttons?: readonly RowButton[]
  /** The label of the row count, which the list shows before the totals. Null hides the row count. */
  countLabel?: string | null
  /** Whether the row count is the server's total instead of the number of loaded rows. */
  showsServerCount?: boolean
  /** Returns the heading of a card. By default the document's number. */
  getCardTitle?: (row: DocumentRow) => string
  /** The last line of a card. By default the times at which the document was created and approved; null for none. */
  footerRow?: DocumentCardRow | null
  /** The component that shows a row. By default `DocumentCard`. */
  cardComponent?: Component
  /** The text that is shown while the list is loading. */
  maskText?: string
  createButtonText?: string
  deleteQuestion?: string
  /** The rows to show until the user searches. With this property, the list sends no request before the first search. */
  rowsBeforeSearch?: readonly DocumentRow[]
  requiredValues?: readonly RequiredValue[]
  /** The initial date range: an index of `timePresets`, or `NO_DATE_RANGE`. By default today. Null if users can't search by date. */
  initialDatePreset?: number | null
  /** The prefix of the feature's permission codes, such as "lsGoods:". By default, this is the name of the list's folder and a colon. */
  permissionPrefix?: string
  /** The last part of the permission code for creating documents. By default "create". Null if this list has no button for that. */
  createPermission?: string | null
  /** The path of the editor, relative to the list's folder or absolute. By default "add". */
  editorPath?: string
  /**
   * Editors whose drafts this list offers, in addition to the one that it opens: the path of each editor, with the permission code for
   * continuing its drafts. An empty code lets every user continue them. A draft belongs to the first path that matches, so put a path with
   * query parameters before the same path without them.
   *
   * The list's own editor can also be here, with a permission that lets more users continue its drafts.
   */
  draftEditors?: Readonly<Record<string, string>>

  /**
   * Query parameters for every page of rows. For example, `{ timeType: 'check' }` searches by the date of approval. If they depend on the
   * signed-in user, use a getter, because the object that contains them is only created once.
   */
  filters?: RequestData
  /** The initial values of the search panel, which a reset restores. */
  initialValues?: SearchValues

  /**
   * The lists of options for search fields and cards, with the same keys as in the reply to `optionUrl`. They must be `shallowReactive`, so
   * that cards that are already on the screen change when the options arrive.
   */
  optionLists?: Readonly<Record<string, Option[]>>
  optionUrl?: string
  /** How to tell whether the request to `optionUrl` has succeeded. By default, the reply must have the status 200 or 2000. */
  optionSuccessRule?: SuccessRule

  /** Loads one page of rows. Only needed if the list can't use the standard request or reply. */
  fetchPage?: (page: number, size: number, query: RequestData) => Promise<PageReply<DocumentRow>>
  /**
   * Deletes a row. Only needed if the list can't use the standard request. The user then sees the server's message about the deletion
   * instead of the standard one.
   */
  deleteRow?: (row: DocumentRow) => Promise<ResponseEnvelope>
}
