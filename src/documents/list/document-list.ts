import type { Component } from 'vue'
import { Behaviour } from '@/common/behaviour'
import { $http, isDone, isRefused, type Parameters, type ResponseEnvelope, sending, settled } from '@/common/http'
import { amountFormat, countFormat, HIDDEN, toNumber } from '@/common/number-format'
import { hasPermission, type PriceKind } from '@/common/session'
import { TODAY } from '@/common/time-preset'
import { type DocumentRow, keyOf } from '@/common/voucher'
import type { Family } from '@/documents/editor/voucher-protocol'
import { type Draft, draftsOf, dropDraft, findDrafts } from '@/forms/drafts'
import type { CardRow, Tone } from '@/lists/card-rows'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { type SearchField, SearchForm, type SearchValues } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { back, functionOf, push, type Screen } from '@/platform/navigation'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { sum } from '@/rules/amounts'
import type { Option } from '@/select-model'
import { optionField } from '@/select-model/search-fields'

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
const usualStates = [noAudit, audited, inReview, voided]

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
  leads?: boolean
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
  /** The editor's address, where that isn't "add" beside the list. */
  editor?: string
  /** Other editors, beside the list or at an address of their own, whose unsaved work is offered here too. */
  editors?: readonly string[]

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

  /** A list that is asked for, or answers, in a way of its own. */
  fetchPage?: (page: number, size: number, query: Parameters) => Promise<PageReply<DocumentRow>>
  /** Deletes a row in a way of its own; the server says what became of it. */
  remove?: (row: DocumentRow) => Promise<ResponseEnvelope>
}

/** Something that the server is to do with a row, once the user has agreed. */
interface Change {
  request: () => Promise<ResponseEnvelope>
  /** It takes away what doesn't come back. */
  danger?: boolean
  /** Says that it is done, where the server's message doesn't. */
  done?: (reply: ResponseEnvelope) => void
  /** What is said of a refusal without a reason. */
  failed?: string
}

const VOUCHERS = 'voucher/vouchers'

type OptionData = Readonly<Record<string, readonly Option[] | null | undefined>>

/** The list screen of a family: its documents of a range of days, searched, paged, and opened in the family's editor. */
export class DocumentListMixin extends Behaviour {
  readonly form: SearchForm
  readonly list: PagedList<DocumentRow>

  constructor(
    private readonly screen: Screen,
    readonly kind: ListKind,
  ) {
    super()
    const { states = usualStates, stateHint, stateKey, values, checks, preset = TODAY } = kind
    const fields = [...kind.fields]
    if (states.length > 0 && stateHint !== null)
      fields.push(optionField('单据状态', states, { placeholder: stateHint, name: stateKey }))
    this.form = new SearchForm(fields, { values, checks, preset })
    this.list = new PagedList<DocumentRow>((page, size) => this.getData(page, size), 20, kind.maskText)
    this.list.rows = kind.waits ?? []
    this.drafts = this.getDrafts()
    screen.onShow.add(() => {
      this.drafts = this.getDrafts()
      void this.list.reload(true)
    })
    this.list.status = 'loading'
    void this.begin()
  }

  private async begin(): Promise<void> {
    // by then a subclass has its own fields
    await Promise.resolve()
    void this.list.reload()
    void findDrafts().then(() => {
      this.drafts = this.getDrafts()
    })
    const { options, voucherType, optionUrl = 'voucher/vouchers/optionData' } = this.kind
    if (!options) return
    const reply = await settled($http.get<object>(optionUrl, { voucherType }))
    const offered = reply?.content && isDone(reply, 200) && this.optionsIn(reply.content)
    if (offered)
      for (const [name, list] of Object.entries(options)) list.splice(0, list.length, ...(offered[name] ?? []))
  }

  /** Where the lists of options lie in the reply's content. */
  protected optionsIn(content: object): OptionData {
    return content as OptionData
  }

  protected get filters(): Parameters | undefined {
    return this.kind.filters
  }

  /** Whether the totals are read before the rows. */
  readonly totalsFirst: boolean = false

  private searched = false
  /** The user has searched, or emptied the search; that asks for nothing where something must be filled. */
  async search(): Promise<void> {
    this.searched = !this.form.refusal
    await this.list.reload()
  }

  /** Loads a page by the search in force. */
  private async getData(page: number, size: number): Promise<PageReply<DocumentRow>> {
    const { defUrl = VOUCHERS, voucherType, fetchPage, waits } = this.kind
    if (waits && !this.searched) return { rows: this.list.rows, last: true }
    const { values, range } = this.form.applied
    const days = range && { startTime: `${range.start} 00:00:00`, endTime: `${range.end} 23:59:59` }
    const query = { timeType: 'create', ...days, voucherType, ...this.filters, ...values }
    return fetchPage
      ? fetchPage(page, size, query)
      : requestPage(defUrl, { 'page.pn': page, 'page.size': size, ...query })
  }

  hasPermission(action: string): boolean {
    return hasPermission(action, this.kind.permissions ?? `${functionOf(this.screen)}:`)
  }

  get mayCreate(): boolean {
    const { creates = 'create' } = this.kind
    return creates !== null && this.hasPermission(creates)
  }

  /** A row without a number was never audited, whatever it says. */
  badges(row: DocumentRow): ListState[] {
    const { states = usualStates, stateKey = 'state' } = this.kind
    const state = keyOf(row[stateKey])
    return states.filter(({ value }) => value === state || (value === 'NOAUDIT' && !row.no))
  }

  buttons(row: DocumentRow): RowButton[] {
    const { buttons = [viewButton, editButton, deleteButton] } = this.kind
    return buttons.filter(button => (button.shown?.(row) ?? true) && this.hasPermission(button.code))
  }

  get totals(): { label: string; text: string }[] {
    const { rows, sums, total: all, status } = this.list
    // what is summed up over the rows that are there grows with those to come
    const more = rows.length > 0 && status !== 'nomore' ? '+' : ''
    const { totals = [countTotal(), amountTotal()], priceKind, counter = '单据条数', countsAll } = this.kind
    const value = ({ key, of }: Total) =>
      sums && !of ? sums[key] : sum(rows, row => toNumber(of ? of(row) : row[key]))
    return [
      ...(counter ? [{ label: counter, text: countsAll ? String(all) : `${rows.length}${more}` }] : []),
      ...totals.map(total => {
        const text = total.show(value(total), priceKind)
        return { label: total.label, text: (sums && !total.of) || text === HIDDEN ? text : text + more }
      }),
    ]
  }

  private get editor(): string {
    return this.kind.editor ?? this.beside('add')
  }
  private beside(path: string): string {
    return path.startsWith('/') ? path : this.screen.path.replace(/[^/]*$/, path)
  }

  /** Opens another screen of the function for a row, or its editor in another way: `{ confirm: 'true' }`. */
  openBeside(path: string, id: string, more: Readonly<Record<string, string>> = {}): void {
    void push(`${this.beside(path)}?${new URLSearchParams({ id, ...more })}`)
  }

  private openEditor(query: string, editor = this.editor): void {
    void push(`${editor}${editor.includes('?') ? '&' : '?'}${query}`)
  }

  /** What this user has entered here and not saved. */
  drafts: readonly Draft[] = []

  private getDrafts(): Draft[] {
    const others = this.kind.editors?.map(path => this.beside(path)) ?? []
    return draftsOf(this.editor, ...others)
  }

  resumeDraft({ id, documentId, path }: Draft): void {
    this.openEditor(`id=${encodeURIComponent(documentId)}&draft=${id}`, path)
  }

  async deleteDraft({ id }: Draft): Promise<void> {
    if (!(await ask('是否删除该条数据？', { danger: true }))) return
    await dropDraft(id)
    this.drafts = this.getDrafts()
  }

  /** Opens a document to look at. */
  showMsg(id: string): void {
    this.openEditor(`id=${encodeURIComponent(id)}&show=1`)
  }

  /** Opens a document to edit, or a new one. */
  addInventory(id = ''): void {
    this.openEditor(`id=${encodeURIComponent(id)}`)
  }

  goBack(): void {
    back()
  }

  async handleDelete(row: DocumentRow): Promise<void> {
    const { asksDelete = '是否删除该条数据？', defUrl = VOUCHERS, voucherType, remove } = this.kind
    await this.confirmAndSend(asksDelete, {
      danger: true,
      request: () => remove?.(row) ?? $http.delete(`${defUrl}/${encodeURIComponent(row.id)}`, { voucherType }),
      done: ({ message }) => toastSuccess((remove && message) || '删除成功'),
      failed: '删除失败',
    })
  }

  /** Asks the user, has the server change something, and says what became of it. */
  async confirmAndSend(question: string, change: Change): Promise<void> {
    if (await ask(question, { danger: change.danger })) await this.change(change)
  }

  /** Has the server change something, and says what became of it; true once it is done. */
  async change(change: Change): Promise<boolean> {
    const { request, done = ({ message }) => toastSuccess(message), failed = '操作失败' } = change
    const reply = await sending('加载中', request)
    const refused = isRefused(reply)
    if (refused) toastFailure(reply?.message || failed)
    else if (isDone(reply)) done(reply!)
    // without a word of the server's the list itself tells what has changed
    if (!refused) await this.list.reload(true)
    return isDone(reply)
  }
}

/** What a function hands over for its list screen: the record of a usual one, or a class that holds its record. */
export type List = ListKind | (ListClass & { readonly kind: ListKind })
type ListClass = new (screen: Screen, kind: ListKind) => DocumentListMixin

export const kindOf = (list: List): ListKind => ('kind' in list ? list.kind : list)

export const makeList = (list: List, screen: Screen): DocumentListMixin =>
  'kind' in list ? new list(screen, list.kind) : new DocumentListMixin(screen, list)
