import type { Component } from 'vue'
import type { Judged, Parameters, ResponseEnvelope } from '@/common/http'
import { amountFormat, countFormat } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import { type DocumentRow, keyOf } from '@/common/voucher'
import type { Family } from '@/documents/editor/voucher-protocol'
import type { CardRow, Tone } from '@/lists/card-rows'
import type { PageReply } from '@/lists/paged-list'
import type { SearchField, SearchValues } from '@/lists/search-form'
import type { Option } from '@/select-model'
import type { DocumentListMixin } from './document-list'

/** A state that documents can be searched for, and that their cards show as a badge. */
export interface ListState {
  value: string
  text: string
  tone: Tone
}

export const noAudit: ListState = { value: 'NOAUDIT', text: '未审核', tone: 'faint' }
export const audited: ListState = { value: 'AUDIT', text: '已审核', tone: 'good' }
export const inReview: ListState = { value: 'REVIEW', text: '审核中', tone: 'busy' }
export const voided: ListState = { value: 'ZUOFEI', text: '已作废', tone: 'danger' }
export const usualStates = [noAudit, audited, inReview, voided]

/**
 * A figure beside the list: the sum of one field, over the whole selection if the server says so, else over the rows loaded
 * so far. What is computed `of` each row is summed over those.
 */
export interface Total {
  label: string
  key: string
  of?: (row: DocumentRow) => unknown
  show: (value: unknown, kind: PriceKind | null) => string
}

export const countTotal = (label = '数量合计'): Total => ({ label, key: 'count', show: countFormat })
export const amountTotal = (label = '金额合计', key = 'amount'): Total => ({ label, key, show: amountFormat })

/** A button on each card, for those who hold its permission. */
export interface RowButton {
  text: string
  /** The permission's action: "details", "update" …; empty when everybody may. */
  code: string
  danger?: boolean
  /**
   * What the row waits for stands out among its buttons. Where none is said to lead, the first does that isn't said not to
   * and deletes nothing.
   */
  leads?: boolean | ((row: DocumentRow) => boolean)
  shown?: (row: DocumentRow) => boolean
  run: (page: DocumentListMixin, row: DocumentRow) => unknown
}

const unaudited = (row: DocumentRow) => keyOf(row.state) === 'NOAUDIT'

export const viewButton: RowButton = {
  text: '查看',
  code: 'details',
  leads: false,
  run: (page, row) => page.showMsg(row.id),
}
export const editButton: RowButton = {
  text: '编辑',
  code: 'update',
  shown: unaudited,
  run: (page, row) => page.addInventory(row.id),
}
export const deleteButton: RowButton = {
  text: '删除',
  code: 'delete',
  danger: true,
  shown: unaudited,
  run: (page, row) => page.handleDelete(row),
}

/** What makes one list different from the next. What only one of them does is an override in a class of its own. */
export interface ListKind extends Family {
  /** What the title bar says, where that isn't the documents' name and "列表". */
  heading?: string
  /** Where the rows come from, and where they are deleted. */
  defUrl?: string
  /** The search panel's fields; the state, where there are states, and the dates follow them. */
  fields: readonly SearchField[]
  /** Saved, approved, in review and void when not given. */
  states?: readonly ListState[]
  /** The hint of the state's field; null where documents aren't searched by state, or `fields` holds that field itself. */
  stateHint?: string | null
  /** Where a row holds its state. */
  stateKey?: string
  /** A card's lines, between its number and its times. */
  rows: readonly CardRow[]
  totals?: readonly Total[]
  buttons?: readonly RowButton[]
  /** Stands above the totals; null where rows aren't counted. */
  counter?: string | null
  /** The rows are counted as the server counts them, not as they have been loaded. */
  countsAll?: boolean
  /** What a card begins and ends with, where that isn't the document's number and its times. */
  head?: (row: DocumentRow) => string
  foot?: CardRow | null
  /** Draws a row in a way of its own. */
  card?: Component
  /** What is said while a page is on its way. */
  maskText?: string
  /** What the new entry and the delete button say. */
  create?: string
  asksDelete?: string
  /** Nothing is asked for before the user searches; until then these rows stand there. */
  waits?: readonly DocumentRow[]
  /** What must be filled before a search, and what is said when it isn't. */
  checks?: readonly (readonly [key: string, message: string])[]
  /** The days that the search begins with: today when not given, null for records that are not searched by days. */
  preset?: number | null
  /** How the function's permissions begin, where that isn't its folder's name. */
  permissions?: string
  /** The permission's action that lets a user make new ones, where that isn't "create"; null where none are made here. */
  creates?: string | null
  /** The editor, beside the list or at an address of its own; "add" when not given. */
  editor?: string
  /**
   * Other ways to editors, named in the same way, each with the permission code that it takes, empty where it takes none:
   * unsaved work is offered here too, and gone on with by whoever holds that. An address with a query stands before the one
   * without.
   */
  editors?: Readonly<Record<string, string>>

  /**
   * Sent with every page, whatever the user searches for: `timeType` "check", say, to search by the day of the audit. A
   * getter where something follows from the signed-in user, for this record is made once.
   */
  filters?: Parameters
  /** What the search panel starts with, and holds again after a reset. */
  values?: SearchValues

  /**
   * Lists that the search fields and cards choose from, by their names in the reply of `optionUrl`: `shallowReactive`, so
   * that cards which were there first show them too.
   */
  options?: Readonly<Record<string, Option[]>>
  optionUrl?: string
  /** How that reply is judged: by its status, unless told otherwise. */
  optionsJudged?: Judged

  /** A list that is asked for, or answers, in a way of its own. */
  fetchPage?: (page: number, size: number, query: Parameters) => Promise<PageReply<DocumentRow>>
  /** Deletes a row in a way of its own; the server says what became of it. */
  remove?: (row: DocumentRow) => Promise<ResponseEnvelope>
}
