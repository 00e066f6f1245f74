import { Behaviour } from '@/common/behaviour'
import {
  $http,
  by200,
  contentOf,
  isDone,
  type Parameters,
  type ResponseEnvelope,
  sending,
  settled,
  tellUndone,
} from '@/common/http'
import { idKey, sameId } from '@/common/ids'
import { HIDDEN, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import { TODAY } from '@/common/time-preset'
import { valueKey } from '@/common/values'
import { type DocumentRow, type Enumerated, keyOf } from '@/common/voucher'
import { type Draft, draftsOf, dropDraft, findDrafts, isOf } from '@/forms/drafts'
import { CHANGED } from '@/forms/said'
import type { Tone } from '@/lists/card-rows'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { SearchForm } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { back, functionOf, push, type Screen } from '@/platform/navigation'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { sum } from '@/rules/amounts'
import type { Option } from '@/select-model'
import { optionField } from '@/select-model/search-fields'
import {
  amountTotal,
  countTotal,
  deleteButton,
  editButton,
  type ListKind,
  type ListState,
  type RowButton,
  type Total,
  usualStates,
  viewButton,
} from './list-kind'

/** Something that the server is to do with a row, once the user has agreed. */
interface Change {
  request: () => Promise<ResponseEnvelope>
  /** It takes away what doesn't come back. */
  danger?: boolean
  /** The row by which the user decides: it is looked at again once he has agreed. */
  seen?: DocumentRow
  /** Says that it is done, where the server's message doesn't. */
  done?: (reply: ResponseEnvelope) => void
  /** What is said of a refusal without a reason. */
  failed?: string
}

/** How states stand out for which a list has no label. */
const tones: Readonly<Record<string, Tone>> = { REVIEW: 'busy', REJECT: 'warning', ZUOFEI: 'danger' }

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
    // what buttons do with a row they do by its id: it is the same one, whatever has become of it
    const known = kind.buttons?.length === 0 ? undefined : ({ id }: DocumentRow) => idKey(id)
    this.list = new PagedList<DocumentRow>((...page) => this.getData(...page), 20, kind.maskText, known)
    this.list.rows = kind.waits ?? []
    screen.onShow.add(() => {
      void findDrafts()
      void this.list.reload(true)
    })
    this.list.status = 'loading'
    void this.begin()
  }

  private async begin(): Promise<void> {
    // by then a subclass has its own fields
    await Promise.resolve()
    void this.list.reload()
    void findDrafts()
  }

  private hasOptions = false
  /** What can be searched for comes with the list, and is asked for again with it until it has come. */
  private async readOptions(): Promise<void> {
    const { options, voucherType, optionUrl = 'voucher/vouchers/optionData', optionsJudged = by200 } = this.kind
    if (!options || this.hasOptions) return
    this.hasOptions = true
    const content = contentOf(await settled(optionsJudged($http.get<object>(optionUrl, { voucherType }))))
    const offered = content && this.optionsIn(content)
    this.hasOptions = Boolean(offered)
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
    // an emptied search has found nothing yet
    if (!this.searched) this.list.rows = []
    await this.list.reload()
  }

  /** Loads a page by the search in force. */
  private async getData(page: number, size: number, again = false): Promise<PageReply<DocumentRow>> {
    const { defUrl = VOUCHERS, voucherType, fetchPage, waits } = this.kind
    if (waits && !this.searched) return { rows: this.list.rows, last: true }
    if (page === 1 && !again) this.form.renew()
    const { values, range } = this.form.applied
    const days = range && { startTime: `${range.start} 00:00:00`, endTime: `${range.end} 23:59:59` }
    const query = { timeType: 'create', ...days, voucherType, ...this.filters, ...values }
    const rows = fetchPage
      ? fetchPage(page, size, query)
      : requestPage<DocumentRow>(defUrl, { 'page.pn': page, 'page.size': size, ...query })
    if (page === 1) void this.readOptions()
    return rows
  }

  hasPermission(action: string): boolean {
    return hasPermission(action, this.kind.permissions ?? `${functionOf(this.screen)}:`)
  }

  get mayCreate(): boolean {
    const { creates = 'create' } = this.kind
    return creates !== null && this.hasPermission(creates)
  }

  /** A row without a number was never audited, whatever it says. A state without a label of its own has the server's. */
  badges(row: DocumentRow): ListState[] {
    const { states = usualStates, stateKey = 'state' } = this.kind
    const value = keyOf(row[stateKey])
    const labels = states.filter(state => state.value === value || (state.value === 'NOAUDIT' && !row.no))
    if (labels.length > 0 || states.length === 0) return labels
    const { text } = (row[stateKey] ?? {}) as Partial<Enumerated>
    return text ? [{ value, text, tone: tones[value] ?? 'faint' }] : []
  }

  buttons(row: DocumentRow): RowButton[] {
    const { buttons = [viewButton, editButton, deleteButton] } = this.kind
    return buttons.filter(button => (button.shown?.(row) ?? true) && this.hasPermission(button.code))
  }

  /** Whether a row still offers something, as far as is known: an answer that was lost may have done it. */
  stillOffers(id: string, button: string): boolean {
    const row = this.list.rows.find(row => sameId(row.id, id))
    return row ? this.buttons(row).some(({ text }) => text === button) : this.list.status !== 'nomore'
  }

  get totals(): { label: string; text: string }[] {
    const { rows, sums, total: all, status, isKnown } = this.list
    // what is summed up over the rows that are there grows with those to come
    const more = rows.length > 0 && status !== 'nomore' ? '+' : ''
    const { totals = [countTotal(), amountTotal()], priceKind, counter = '单据条数', countsAll } = this.kind
    const value = ({ key, of }: Total) =>
      sums && !of ? sums[key] : sum(rows, row => toNumber(of ? of(row) : row[key]))
    const found = [
      ...(counter ? [{ label: counter, text: countsAll ? String(all) : `${rows.length}${more}` }] : []),
      ...totals.map(total => {
        const text = total.show(value(total), priceKind)
        return { label: total.label, text: (sums && !total.of) || text === HIDDEN ? text : text + more }
      }),
    ]
    return isKnown ? found : found.map(({ label }) => ({ label, text: HIDDEN }))
  }

  private get editor(): string {
    return this.beside(this.kind.editor ?? 'add')
  }
  private beside(path: string): string {
    return path.startsWith('/') ? path : this.screen.path.replace(/[^/]*$/, path)
  }

  /** Opens a screen beside the list, or one of another function, for a row. */
  openBeside(path: string, id: string, more: Readonly<Record<string, string>> = {}): Promise<void> {
    const address = this.beside(path)
    return push(`${address}${address.includes('?') ? '&' : '?'}${new URLSearchParams({ id, ...more })}`)
  }

  /** What this user has entered here and not saved. */
  get drafts(): readonly Draft[] {
    return draftsOf(this.editor, ...Object.keys(this.kind.editors ?? {}).map(path => this.beside(path)))
  }

  /** Rights can go while unsaved work waits: it goes on waiting then. */
  private mayResume(draft: Draft): boolean {
    const { creates, buttons = [editButton], editors = {} } = this.kind
    const way = Object.entries(editors).find(([path]) => isOf(draft, this.beside(path)))
    if (way && hasPermission(way[1])) return true
    if (way && draft.path !== this.editor) return false
    if (!draft.documentId) return creates === null || this.mayCreate
    if (draft.made && this.mayCreate) return true
    const edits = buttons.filter(({ run }) => run === editButton.run)
    return edits.length === 0 || edits.some(({ code }) => this.hasPermission(code))
  }
  resumeDraft(draft: Draft): void {
    const { id, documentId, path } = draft
    if (this.mayResume(draft)) void this.openBeside(path, documentId, { draft: id })
    else toastFailure(`您没有权限编辑${this.kind.title}`)
  }

  async deleteDraft({ id }: Draft): Promise<void> {
    if (!(await ask('是否删除该条数据？', { danger: true }))) return
    await dropDraft(id)
  }

  /** Opens a document or record of any kind to look at. */
  showMsg(id: string): void {
    void this.openBeside(this.editor, id, { show: '1' })
  }

  /** Opens a document or record of any kind to edit, or a new one. */
  addInventory(id = ''): void {
    void this.openBeside(this.editor, id)
  }

  goBack(): void {
    back()
  }

  async handleDelete(row: DocumentRow): Promise<void> {
    const { asksDelete = '是否删除该条数据？', defUrl = VOUCHERS, voucherType, remove } = this.kind
    await this.confirmAndSend(asksDelete, {
      danger: true,
      seen: row,
      request: () => remove?.(row) ?? $http.delete(`${defUrl}/${encodeURIComponent(row.id)}`, { voucherType }),
      done: ({ message }) => {
        // also where the list can't be read again
        this.list.rows = this.list.rows.filter(({ id }) => !sameId(id, row.id))
        toastSuccess((remove && message) || '删除成功')
      },
      failed: '删除失败',
    })
  }

  /** Asks the user, has the server change something, and says what became of it; true once it is done. */
  async confirmAndSend(question: string, change: Change): Promise<boolean> {
    const { danger, seen } = change
    return (await ask(question, { danger })) && (!seen || (await this.isAsSeen(seen))) && this.change(change)
  }
  /** A colleague may have gone on with it since the list was read, and then it may no longer fit the search. */
  private async isAsSeen(seen: DocumentRow): Promise<boolean> {
    const { list } = this
    // also after midnight, when "今天" would be another day
    await list.reload(true, true)
    const now = list.rows.find(({ id }) => sameId(id, seen.id))
    const hasFailed = list.status === 'failed'
    if (!hasFailed && valueKey(now) === valueKey(seen)) return true
    toastFailure(hasFailed ? list.failure : CHANGED, 3000)
    return false
  }

  /** Has the server change something, and says what became of it; true once it is done. */
  async change(change: Change): Promise<boolean> {
    const { request, done = ({ message }) => toastSuccess(message), failed = '操作失败' } = change
    const reply = await sending('加载中', request)
    if (isDone(reply)) done(reply!)
    else tellUndone(reply, failed)
    // the list itself tells what has changed, also where the answer was lost or a colleague was faster
    await this.list.reload(true)
    return isDone(reply)
  }
}

/** What a function hands over for its list screen: the record of a usual one, or a class that holds its record. */
export type List = ListKind | (ListClass & { readonly kind: ListKind })
type ListClass = new (screen: Screen, kind: ListKind) => DocumentListMixin

export const kindOf = (list: List): ListKind => ('kind' in list ? list.kind : list)

export const makeList = (list: List, screen: Screen): DocumentListMixin =>
  'kind' in list ? new list(screen, list.kind) : new DocumentListMixin(screen, list)
