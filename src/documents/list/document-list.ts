import {
  $http,
  catchNoResponseError,
  getContent,
  isSuccess,
  type RequestData,
  type ResponseEnvelope,
  sendWithSpinner,
  showWhyChangeFailed,
  treatStatus200AsSuccess,
} from '@/common/http'
import { idToString, isSameId } from '@/common/ids'
import { HIDDEN_PRICE, toNumber } from '@/common/number-format'
import { ReactiveObject } from '@/common/reactive-object'
import { hasPermission } from '@/common/session'
import { TODAY } from '@/common/time-preset'
import { toComparableString } from '@/common/values'
import { type DocumentRow, type EnumValue, getEnumKey } from '@/common/voucher'
import { RECORD_CHANGED } from '@/forms/colleague-changes'
import { type Draft, deleteDraft, getEditorDrafts, isDraftOfEditor, reloadDrafts } from '@/forms/drafts'
import type { Tone } from '@/lists/card-rows'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { SearchForm } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { back, getFeatureFolder, push, type Screen } from '@/platform/navigation'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { sum } from '@/rules/amounts'
import type { Option } from '@/select-model'
import { createOptionField } from '@/select-model/search-fields'
import {
  createAmountTotal,
  createCountTotal,
  defaultStates,
  deleteButton,
  editButton,
  type ListKind,
  type ListState,
  type RowButton,
  type Total,
  viewButton,
} from './list-kind'

/** A request that changes a row on the server, and how to report its result. */
interface RowChange {
  request: () => Promise<ResponseEnvelope>
  /** Whether the change can't be undone. */
  isDestructive?: boolean
  /** The row as the user sees it. If the server has another version by the time the user confirms, nothing is sent. */
  seenRow?: DocumentRow
  /** Reports the success to the user. By default, the server's message is shown. */
  onSuccess?: (reply: ResponseEnvelope) => void
  /** The error message if the server rejects the change without giving a reason. */
  failureMessage?: string
}

const showServerMessage = ({ message }: ResponseEnvelope) => toastSuccess(message)

/** Badge colours for states that a list doesn't define itself. */
const defaultTones: Readonly<Record<string, Tone>> = { REVIEW: 'busy', REJECT: 'warning', ZUOFEI: 'danger' }

const defaultTotals = [createCountTotal(), createAmountTotal()]

const VOUCHERS = 'voucher/vouchers'

type OptionData = Readonly<Record<string, readonly Option[] | null | undefined>>

/** Fills in the options of search fields. Changes the arrays instead of replacing them, because the fields already use them. */
function fillOptionLists(lists: Readonly<Record<string, Option[]>>, newLists: OptionData): void {
  for (const [name, list] of Object.entries(lists)) {
    list.splice(0, list.length, ...(newLists[name] ?? []))
  }
}

/** The list screen of a feature. It finds documents by date and other fields, opens them in the editor, and offers the user's drafts. */
export class DocumentListMixin extends ReactiveObject {
  readonly form: SearchForm
  readonly list: PagedList<DocumentRow>

  constructor(
    private readonly screen: Screen,
    readonly kind: ListKind,
  ) {
    super()
    this.form = createSearchForm(kind)

    // Identify rows by their id, so that a row still counts as the same row after a colleague has changed it. Its buttons only need the id.
    // Lists without buttons compare the whole content instead, because their rows may have no id.
    const getRowKey = kind.buttons?.length === 0 ? undefined : ({ id }: DocumentRow) => idToString(id)
    this.list = new PagedList<DocumentRow>((...page) => this.getData(...page), 20, kind.maskText, getRowKey)
    this.list.rows = kind.rowsBeforeSearch ?? []

    screen.onShow.add(() => {
      void reloadDrafts()
      void this.list.reload({ keepsScrollPosition: true })
    })
    this.list.status = 'loading'
    void this.loadRowsAndDrafts()
  }

  private async loadRowsAndDrafts(): Promise<void> {
    // wait until the constructor of the subclass has set its fields
    await Promise.resolve()
    void this.list.reload()
    void reloadDrafts()
  }

  private hasSearched = false
  /** Reloads the list after the user has started or reset a search. */
  async search(): Promise<void> {
    this.hasSearched = !this.form.validationError
    // A reset has emptied a required field, so remove the results of the previous search. A list with `rowsBeforeSearch` then stays empty.
    if (!this.hasSearched) this.list.rows = []
    await this.list.reload()
  }

  /** Loads a page of the list. Page 1 starts a new search, unless `usesLastSearch` is true. */
  private async getData(page: number, size: number, usesLastSearch = false): Promise<PageReply<DocumentRow>> {
    // until the user searches, the list keeps its `rowsBeforeSearch`
    if (this.isWaitingForSearch) return { rows: this.list.rows, isLast: true }

    const isNewSearch = page === 1 && !usesLastSearch
    // after midnight, "今天" (today) is another day
    if (isNewSearch) this.form.refreshPresetDateRange()
    const request = this.requestRows(page, size)
    // does nothing if the options are already loaded
    if (page === 1) void this.loadSearchFieldOptions()
    return request
  }
  /** Whether the list sends no request yet, because it shows its `rowsBeforeSearch` until the user searches. */
  private get isWaitingForSearch(): boolean {
    return this.kind.rowsBeforeSearch !== undefined && !this.hasSearched
  }
  private requestRows(page: number, size: number): Promise<PageReply<DocumentRow>> {
    const { defUrl = VOUCHERS, fetchPage } = this.kind
    const query = this.createQuery()
    if (fetchPage) return fetchPage(page, size, query)
    return requestPage<DocumentRow>(defUrl, { 'page.pn': page, 'page.size': size, ...query })
  }
  private createQuery(): RequestData {
    const { values, range } = this.form.appliedSearch
    const days = range && { startTime: `${range.start} 00:00:00`, endTime: `${range.end} 23:59:59` }
    return { timeType: 'create', ...days, voucherType: this.kind.voucherType, ...this.filters, ...values }
  }

  protected get filters(): RequestData | undefined {
    return this.kind.filters
  }

  private hasRequestedOptions = false
  /** Loads the options of the search fields once. If that fails, the next reload of the list tries again. */
  private async loadSearchFieldOptions(): Promise<void> {
    const {
      optionLists,
      optionUrl = 'voucher/vouchers/optionData',
      optionSuccessRule: applySuccessRule = treatStatus200AsSuccess,
    } = this.kind
    if (!optionLists || this.hasRequestedOptions) return

    // set this before the request, so that a reload in the meantime doesn't send a second one
    this.hasRequestedOptions = true
    const request = $http.get<object>(optionUrl, { voucherType: this.kind.voucherType })
    const reply = await catchNoResponseError(applySuccessRule(request))
    const content = getContent(reply)
    const newLists = content && this.getOptionLists(content)
    if (newLists) fillOptionLists(optionLists, newLists)
    else this.hasRequestedOptions = false
  }

  /** Returns the lists of options from the content of a reply. Override this method if the reply contains them in another form. */
  protected getOptionLists(content: object): OptionData {
    return content as OptionData
  }

  hasPermission(action: string): boolean {
    return hasPermission(action, this.kind.permissionPrefix ?? `${getFeatureFolder(this.screen)}:`)
  }

  get canCreate(): boolean {
    const { createPermission = 'create' } = this.kind
    return createPermission !== null && this.hasPermission(createPermission)
  }

  /** Returns the state badges of a row. There can be two: a document that was voided before its approval is also shown as unapproved. */
  getStateBadges(row: DocumentRow): ListState[] {
    const { states = defaultStates, stateKey = 'state' } = this.kind
    const hasNoStates = states.length === 0
    if (hasNoStates) return []

    const rowStates = [getEnumKey(row[stateKey])]
    // documents get a number when they are approved, at the latest
    const wasNeverApproved = !row.no
    if (wasNeverApproved) rowStates.push('NOAUDIT')

    const badges = states.filter(({ value }) => rowStates.includes(value))
    return badges.length > 0 ? badges : this.createBadgeFromServerText(row[stateKey])
  }
  /** Returns the badge for a state that isn't one of the list's `states`. */
  private createBadgeFromServerText(state: unknown): ListState[] {
    const { text } = (state ?? {}) as Partial<EnumValue>
    const value = getEnumKey(state)
    return text ? [{ value, text, tone: defaultTones[value] ?? 'faint' }] : []
  }

  getRowButtons(row: DocumentRow): RowButton[] {
    const { buttons = [viewButton, editButton, deleteButton] } = this.kind
    return buttons.filter(button => (button.isShown?.(row) ?? true) && this.hasPermission(button.permission))
  }

  /** Called after an action whose response was lost. If the row no longer has the action's button, the action has succeeded. */
  isActionStillAvailable(id: string, buttonText: string): boolean {
    const row = this.list.rows.find(row => isSameId(row.id, id))
    if (row) return this.getRowButtons(row).some(({ text }) => text === buttonText)

    // if the row has disappeared from the list, so has the button, but the row may only be on a page that isn't loaded yet
    const isWholeListLoaded = this.list.status === 'nomore'
    return !isWholeListLoaded
  }

  /** Whether the totals are shown above the rows. */
  readonly showsTotalsFirst: boolean = false
  get totals(): { label: string; text: string }[] {
    const { countLabel = '单据条数', showsServerCount, totals: fieldTotals = defaultTotals } = this.kind
    const { rows, total: serverCount, hasSearchResult } = this.list

    const totals = fieldTotals.map(total => ({ label: total.label, text: this.formatTotal(total) }))
    if (countLabel) {
      const rowCount = showsServerCount ? String(serverCount) : `${rows.length}${this.moreRowsSuffix}`
      totals.unshift({ label: countLabel, text: rowCount })
    }
    return hasSearchResult ? totals : totals.map(({ label }) => ({ label, text: HIDDEN_PRICE }))
  }
  /** Formats the server's sum of all rows. If the server hasn't sent one, formats the sum of the loaded rows. */
  private formatTotal(total: Total): string {
    const { key, getRowValue } = total
    const { rows, serverSums } = this.list
    const { priceKind } = this.kind
    // the server only sums up fields, not the values that `getRowValue` calculates
    const canUseServerSum = serverSums && !getRowValue
    if (canUseServerSum) return total.format(serverSums[key], priceKind)

    const sumOfLoadedRows = sum(rows, row => toNumber(getRowValue ? getRowValue(row) : row[key]))
    const text = total.format(sumOfLoadedRows, priceKind)
    const isHidden = text === HIDDEN_PRICE
    // for example, "12.00+" if there are more rows to load
    return isHidden ? text : text + this.moreRowsSuffix
  }
  /** The end of a total that only covers the loaded rows: "+" while there are more rows to load, otherwise empty. */
  private get moreRowsSuffix(): string {
    const { rows, status } = this.list
    return rows.length > 0 && status !== 'nomore' ? '+' : ''
  }

  private get editorPath(): string {
    return this.resolveScreenPath(this.kind.editorPath ?? 'add')
  }
  private resolveScreenPath(path: string): string {
    return path.startsWith('/') ? path : this.screen.path.replace(/[^/]*$/, path)
  }

  /**
   * Opens a screen for the row with this id, or for a new document if the id is empty. `path` is relative to the list's folder, or
   * absolute for a screen of another feature.
   */
  openScreen(path: string, id: string, extraQuery: Readonly<Record<string, string>> = {}): Promise<void> {
    const address = this.resolveScreenPath(path)
    const separator = address.includes('?') ? '&' : '?'
    return push(`${address}${separator}${new URLSearchParams({ id, ...extraQuery })}`)
  }

  /** The user's drafts from the editor that this list opens, and from its `draftEditors`. */
  get drafts(): readonly Draft[] {
    const draftEditorPaths = Object.keys(this.kind.draftEditors ?? {}).map(path => this.resolveScreenPath(path))
    return getEditorDrafts(this.editorPath, ...draftEditorPaths)
  }

  /** Returns whether the user may continue a draft. If they have lost the permission, the draft is kept, but can't be opened. */
  private canResumeDraft(draft: Draft): boolean {
    const permission = this.findDraftEditorPermission(draft)
    // if the list's own editor is also one of the `draftEditors`, either permission is enough
    const isFromOwnEditor = permission === undefined || draft.path === this.editorPath
    if (isFromOwnEditor && this.canResumeDraftInEditorOfList(draft)) return true
    return permission !== undefined && hasPermission(permission)
  }
  /** Returns the permission for a draft from one of the `draftEditors`. Undefined if the draft is from another editor. */
  private findDraftEditorPermission(draft: Draft): string | undefined {
    const { draftEditors = {} } = this.kind
    const path = Object.keys(draftEditors).find(path => isDraftOfEditor(draft, this.resolveScreenPath(path)))
    return path === undefined ? undefined : draftEditors[path]
  }
  /** Returns whether the user may continue a draft from the editor that this list opens. */
  private canResumeDraftInEditorOfList({ documentId, made: wasDocumentCreatedFromDraft }: Draft): boolean {
    const isNewDocument = !documentId
    // if the list has no button for new documents, `createPermission` is null, and they need no permission
    if (isNewDocument) return this.canCreate || this.kind.createPermission === null

    // users who may create documents can also finish their own after the first save, without the permission to edit documents
    const canFinishOwnDocument = wasDocumentCreatedFromDraft && this.canCreate
    return canFinishOwnDocument || this.canEdit
  }
  /** Whether the user has the permission of a button that opens the editor. Also true if the list has no such button. */
  private get canEdit(): boolean {
    const { buttons = [editButton] } = this.kind
    const editButtons = buttons.filter(({ run }) => run === editButton.run)
    return editButtons.length === 0 || editButtons.some(({ permission }) => this.hasPermission(permission))
  }
  resumeDraft(draft: Draft): void {
    const { id, documentId, path } = draft
    if (this.canResumeDraft(draft)) void this.openScreen(path, documentId, { draft: id })
    else toastFailure(`您没有权限编辑${this.kind.title}`)
  }

  async deleteDraft({ id }: Draft): Promise<void> {
    const isConfirmed = await ask('是否删除该条数据？', { isDestructive: true })
    if (isConfirmed) await deleteDraft(id)
  }

  /** Opens a document or record in read-only mode. */
  showMsg(id: string): void {
    void this.openScreen(this.editorPath, id, { show: '1' })
  }

  /** Opens a document or record in the editor, or a new one if there is no id. */
  addInventory(id = ''): void {
    void this.openScreen(this.editorPath, id)
  }

  goBack(): void {
    back()
  }

  /** Deletes a document or record, if the user confirms it and no colleague has changed it in the meantime. */
  async handleDelete(row: DocumentRow): Promise<void> {
    const { deleteQuestion = '是否删除该条数据？', deleteRow } = this.kind
    await this.confirmAndSend(deleteQuestion, {
      isDestructive: true,
      seenRow: row,
      request: () => (deleteRow ? deleteRow(row) : this.requestDeletion(row)),
      onSuccess: ({ message }) => {
        // remove the row here as well, because the reload that follows can fail
        this.list.rows = this.list.rows.filter(({ id }) => !isSameId(id, row.id))
        // with `deleteRow`, the user sees the server's message instead of the standard one
        const serverMessage = deleteRow ? message : undefined
        toastSuccess(serverMessage || '删除成功')
      },
      failureMessage: '删除失败',
    })
  }
  private requestDeletion({ id }: DocumentRow): Promise<ResponseEnvelope> {
    const { defUrl = VOUCHERS, voucherType } = this.kind
    return $http.delete(`${defUrl}/${encodeURIComponent(id)}`, { voucherType })
  }

  /**
   * Asks the user to confirm a change, sends it, and reports the result. If a colleague has changed the row in the meantime, nothing is
   * sent. Returns whether the server has made the change.
   */
  async confirmAndSend(question: string, change: RowChange): Promise<boolean> {
    const { isDestructive, seenRow } = change
    const isConfirmed = await ask(question, { isDestructive })
    if (!isConfirmed) return false

    if (seenRow) {
      const isUnchanged = await this.reloadAndEnsureRowUnchanged(seenRow)
      if (!isUnchanged) return false
    }
    return this.sendChange(change)
  }
  /** Reloads the list and returns whether a row is still as the user saw it. If not, or if the reload fails, shows an error. */
  private async reloadAndEnsureRowUnchanged(seenRow: DocumentRow): Promise<boolean> {
    const { list } = this
    // use the dates of the last search: after midnight, "今天" (today) would find other rows
    await list.reload({ keepsScrollPosition: true, usesLastSearch: true })
    if (list.status === 'failed') {
      toastFailure(list.errorMessage, 3000)
      return false
    }

    // a missing row counts as changed: a colleague's change may have removed it from the search results
    const currentRow = list.rows.find(({ id }) => isSameId(id, seenRow.id))
    const isUnchanged = toComparableString(currentRow) === toComparableString(seenRow)
    if (!isUnchanged) toastFailure(RECORD_CHANGED, 3000)
    return isUnchanged
  }

  /** Sends a change and reports the result. Returns whether the server has made the change. */
  async sendChange(change: RowChange): Promise<boolean> {
    const { request, onSuccess = showServerMessage, failureMessage = '操作失败' } = change
    const reply = await sendWithSpinner('加载中', request)
    if (isSuccess(reply)) onSuccess(reply!)
    else showWhyChangeFailed(reply, failureMessage)
    // Reload after a failure, too: if the reply was lost or a colleague was faster, the list then shows what has really changed.
    await this.list.reload({ keepsScrollPosition: true })
    return isSuccess(reply)
  }
}

/** Creates the search panel of a list. Usually adds a field for the document's state. */
function createSearchForm(kind: ListKind): SearchForm {
  const { states = defaultStates, hasStateField = true, initialDatePreset = TODAY } = kind
  const fields = [...kind.fields]
  if (hasStateField && states.length > 0) {
    fields.push(createOptionField('单据状态', states, { placeholder: kind.statePlaceholder, keyPrefix: kind.stateKey }))
  }
  return new SearchForm(fields, {
    initialValues: kind.initialValues,
    requiredValues: kind.requiredValues,
    initialDatePreset,
  })
}

/** What a feature exports for its list screen: a `ListKind`, or a subclass of `DocumentListMixin` with a static `kind`. */
export type ListDefinition = ListKind | (ListClass & { readonly kind: ListKind })
type ListClass = new (screen: Screen, kind: ListKind) => DocumentListMixin

export const getListKind = (list: ListDefinition): ListKind => ('kind' in list ? list.kind : list)

export const createDocumentList = (list: ListDefinition, screen: Screen): DocumentListMixin =>
  'kind' in list ? new list(screen, list.kind) : new DocumentListMixin(screen, list)
