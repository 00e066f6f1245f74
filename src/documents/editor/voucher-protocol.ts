import { getToday } from '@/common/date-helper'
import {
  $http,
  getContent,
  isFailure,
  isSuccess,
  loadWithSpinner,
  type ResponseEnvelope,
  sendWithSpinner,
  showFailure,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { shallowField } from '@/common/reactive-object'
import type { PriceKind } from '@/common/session'
import {
  type AuditDecision,
  type AuditLogEntry,
  type DocumentAction,
  type EditorState,
  type GoodsLine,
  getEnumKey,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import { askToContinue, BaseEditor } from '@/forms/edit'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { getAdditionalCosts } from '@/rules/costs'
import type { ProductExceptions } from './exceptions'
import { DOCUMENT_CHANGED, EDITABLE_LINE_FIELDS, ServerCopy } from './server-copy'

export type SaveReply = ResponseEnvelope<{
  voucher?: { id?: string; no?: string }
  exceptionDetails?: Record<string, unknown>
  asyncTaskId?: string
}>

/** What a feature's list screen and its editor have in common. Declared with the list screen (see `ListKind`). */
export interface DocumentKind {
  /** For example "其他入库单". */
  title: string
  voucherType?: string
  /**
   * The kind of price in the documents, such as purchase prices. Prices and amounts are hidden from users who may not see this kind. If
   * null, everybody sees them, as in documents whose purpose is to set prices.
   */
  priceKind: PriceKind | null
}

/** The events that change the editor's state, each with the state that follows: "1" editing, "2" saved. */
const stateAfterEvent = {
  opened: '1',
  edited: '1',
  saved: '2',
  /** The document is saved, but contains products that have changed. The user must correct them before the approval. */
  flawed: '1',
  /** A server task for a save or an approval has ended without reporting a failure. */
  passedOn: '2',
  /** A server task has failed to save the document, or its result is unknown. */
  saveFailed: '1',
  /** A server task has failed to approve the document. */
  auditFailed: '2',
  recalled: '1',
} as const
export type EditorEvent = keyof typeof stateAfterEvent

/**
 * Base class that loads, saves, approves and recalls documents. The editor's state follows from the events that are passed to
 * `updateEditorState`, not from watching the data.
 *
 * Features can override each step of a save or an approval:
 * - `mulitiAudit` asks the user.
 * - `sendSaveOrApprovalRequest` sends the request.
 * - `finishSaveOrApproval` handles a successful response.
 */
export abstract class VoucherProtocol extends BaseEditor {
  readonly httpPrefix: string = 'voucher/vouchers'

  state: EditorState = '1'
  form: VoucherHeader = {}
  tableData: readonly Readonly<GoodsLine>[] = shallowField([])
  settingForm: VoucherSettings = {}
  options: Record<string, unknown> = {}
  orderPrefix = ''

  isMultiAudit = false
  isNextAudit = false
  auditLogs: AuditLogEntry[] = []

  readonly serverCopy = new ServerCopy(this, () => this.fetchVoucher())
  abstract readonly headerRows: readonly { readonly field: string; readonly otherChangedFields?: readonly string[] }[]
  /**
   * The line fields that users can edit in any document of this feature. Only these are compared to detect changes by colleagues, because
   * other fields, such as the stock, also change without anybody editing the document.
   */
  readonly editableLineFields: readonly (keyof GoodsLine)[] = EDITABLE_LINE_FIELDS
  /** Whether the saved document lacks its employee in charge (经手人). The user can then add one, even if other pickers are disabled. */
  isEmployeeMissing = false

  constructor(
    protected readonly screen: Screen,
    private readonly documentKind: DocumentKind,
  ) {
    super(screen)
    if (this.show) this.state = '3'
  }

  get title(): string {
    return this.documentKind.title
  }
  get voucherType(): string {
    return this.documentKind.voucherType ?? ''
  }
  /** Returns the kind of price in a line, or in the document's totals if there is no line. */
  priceKind(_line?: GoodsLine): PriceKind | null {
    return this.documentKind.priceKind
  }

  // ---- what a feature can add ----

  /** Runs after each load, when the header, lines and settings are filled in. */
  protected initFormTable(_content: VoucherLoadReply): void {}
  /**
   * Runs after this user's approval, once the document has been reloaded and needs no further approval. If the server approves in a
   * background task, `onServerTaskSuccess` runs instead.
   */
  protected auditConfirm(): void {}
  /** Runs after a background task of the server has saved or approved the document for this user. */
  protected onServerTaskSuccess(_action: DocumentAction): void {}
  /**
   * What happens if products of the document were changed or deleted in the catalogue after they had been entered:
   * - "mend": The user must correct the lines before the approval.
   * - "tell": The user sees a message and can continue.
   */
  readonly changedProductsPolicy: 'mend' | 'tell' | 'ignore' = 'mend'
  protected abstract readonly exceptions: ProductExceptions

  abstract get stateLabel(): readonly [text: string | undefined, colour: string]
  /** The text for the document's state in messages. Some features have this text although they show no state label. */
  protected get documentStateText(): string | undefined {
    return this.stateLabel[0] ?? this.form.stateText
  }

  /** Whether nobody has to edit or approve a document any more. By default, this is the case once the document is approved. */
  protected isClosed(header: VoucherHeader): boolean {
    return getEnumKey(header.state) === 'AUDIT'
  }

  /** Whether a document can't be edited: it's closed, void, waiting for the next approval, or rejected and not yet recalled. */
  private isLockedState(header: VoucherHeader): boolean {
    return ['REVIEW', 'REJECT', 'ZUOFEI'].includes(getEnumKey(header.state)) || this.isClosed(header)
  }

  /** Sets the editor's state after an event. Locked documents are always read-only, and so are documents opened only to view. */
  updateEditorState(event: EditorEvent): void {
    this.state = this.show || this.isLockedState(this.form) ? '3' : stateAfterEvent[event]
    this.hasUnsavedChanges = this.state === '1' && (event === 'edited' || event === 'saveFailed')
  }

  // ---- the document ----

  /** Also true for locked documents, such as approved ones. */
  override get readonly(): boolean {
    return this.state === '3' || super.readonly
  }

  /** Returns whether the user can change the lines now. If a server task is running, its dialog opens again. */
  protected canEditLines(): boolean {
    this.serverTask?.showProgressDialog()
    return !this.readonly
  }

  /**
   * The start of the message that is shown if loading fails. After a save, it also says that the document was saved, so that the user
   * doesn't enter everything again.
   */
  get loadErrorMessageStart(): string {
    return this.state === '2' ? '单据已保存，但' : '单据'
  }

  /** The document's number. Until the server has assigned one, this is the prefix for this type of document, followed by zeros. */
  get displayedDocumentNumber(): string {
    return this.form.no || `${this.orderPrefix}000000000000000`
  }

  /** Marks the document as changed but not saved. Must run after every change by the user. */
  markAsEdited(): void {
    this.updateEditorState('edited')
  }

  protected fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const query = { id: this.selectId, voucherType: this.voucherType }
    return $http.get(this.httpPrefix + path, query)
  }

  /**
   * Loads the document, and returns whether that succeeded. `event` is the reason for the load, and decides the editor's state afterwards.
   * By default, a saved document keeps the state "saved".
   */
  async init(event: EditorEvent = this.state === '2' ? 'saved' : 'opened'): Promise<boolean> {
    const content = await this.loadContent(
      () => this.fetchVoucher(),
      // a response without lines counts as failed, because the next save would delete the lines on the server
      ({ details }) => !this.selectId || Array.isArray(details),
    )
    if (!content) return false
    try {
      this.applyLoadedDocument(content, event)
    } catch (error) {
      this.loading = 'failed'
      throw error
    }
    return true
  }

  /** Whether this user has sent an approval whose result hasn't been loaded yet, for example because the connection was lost. */
  private hasUnconfirmedApproval = false

  /**
   * The day on which the header was loaded. The app uses it to notice that the default date of a new document is out of date. Empty once
   * the user has chosen a date.
   */
  defaultDateSetOn = ''

  /**
   * Replaces the header with one from the server. `auditConfirm` runs if this user's approval was the last one that the document needed.
   */
  setHeader(header: VoucherHeader): void {
    this.form = header
    this.defaultDateSetOn = getToday()
    this.isEmployeeMissing = !header.purchaseId
    // if it's still this user's turn to approve, the server hasn't carried out their approval yet
    if (!this.hasUnconfirmedApproval || !this.isLockedState(header) || this.isUsersTurnToApprove) return
    this.hasUnconfirmedApproval = false
    if (this.isClosed(header)) this.auditConfirm()
  }

  /**
   * Returns the id of the server task that is processing the document. Ignores the task for which the app has just waited, because the
   * server may still report it as running.
   */
  private findRunningTaskId({ taskId, asyncTaskId }: VoucherLoadReply): string | undefined {
    const id = this.selectId && (taskId || asyncTaskId)
    return id && !isSameId(id, this.lastEndedTaskId) ? id : undefined
  }

  /** Remembers whether it's this user's turn to approve, and the log of earlier decisions. */
  private updateAuditState({ isMultiAudit, isNextAudit, auditLogs }: VoucherLoadReply): void {
    this.isMultiAudit = Boolean(isMultiAudit)
    this.isNextAudit = Boolean(isNextAudit)
    this.auditLogs = auditLogs ?? []
  }

  private applyLoadedDocument(content: VoucherLoadReply, event: EditorEvent): void {
    this.orderPrefix = content.orderPrefix ?? ''
    this.updateAuditState(content)
    if (content.optionData) this.options = content.optionData
    if (content.settings) this.settingForm = parseSettings(content.settings)
    this.setHeader(flattenEnums(content.voucher ?? {}))
    this.tableData = this.selectId ? (content.details ?? []) : []
    this.settingForm.costList = getAdditionalCosts(this.form, this.settingForm)
    this.initFormTable(content)
    this.serverCopy.rememberVersion(content)
    this.loading = 'done'
    this.updateEditorState(event)

    const taskId = this.findRunningTaskId(content)
    if (taskId) void this.waitAndShowTaskResult(taskId, 'AUDIT', !this.show)
    const exceptions = this.exceptions.findProductExceptions(content.exceptionDetails)
    if (exceptions && !this.readonly) void this.exceptions.showChangedProducts(exceptions)
  }

  // ---- changes by colleagues ----

  /** Shows the user's unsaved changes as read-only because the document can no longer be changed, and tells the user why. */
  abstract showDraftAsReadOnly(form: VoucherHeader, lines: readonly GoodsLine[]): Promise<void>
  /**
   * Returns whether the user's unsaved changes can still be saved. If not, the editor shows them as read-only. `header` is the server's
   * current header. It is undefined if the document can't be opened any more, for example because it was deleted.
   */
  protected async checkStillEditable(header?: VoucherHeader): Promise<boolean> {
    if (!this.hasUnsavedChanges || (header && !this.isLockedState(header))) return true
    const { form, tableData } = this
    if (header) this.setHeader(header)
    else this.loading = 'failed'
    await this.showDraftAsReadOnly(form, tableData)
    return false
  }

  /** Loads the server's current version for a comparison. Returns undefined if the user can't continue, and tells them why. */
  protected async fetchCurrentVersion(): Promise<VoucherLoadReply | undefined> {
    const reply = await loadWithSpinner('加载中', () => this.fetchVoucher())
    if (this.isScreenClosed) return undefined
    const now = getContent(reply)
    const taskId = now && this.findRunningTaskId(now)
    if (taskId) {
      // a server task, probably a colleague's, is still changing the document, so wait for its end and load again
      await this.waitForServerTask(taskId)
      return this.isScreenClosed ? undefined : this.fetchCurrentVersion()
    }
    const header = now?.details && now.voucher && flattenEnums(now.voucher)
    // show why the document can't be opened: if the reason is temporary, the user can try again later
    if (!header) showFailure(reply, '保存失败', 3000)
    if ((header || isFailure(reply)) && !(await this.checkStillEditable(header))) return undefined
    if (!now || !header) return undefined
    // a colleague may have approved in the meantime. The header doesn't show that: its state stays "REVIEW" until the last approval
    this.updateAuditState(now)
    return now
  }

  /**
   * Checks whether a colleague has changed a saved document. Runs before the user is asked anything and before anything is sent, so that
   * nobody overwrites or approves changes that they haven't seen. Returns whether to continue.
   */
  protected async checkServerForChanges(): Promise<boolean> {
    if (!this.selectId) return true
    const now = await this.fetchCurrentVersion()
    const isSame = !now || this.serverCopy.isRememberedVersion(now)
    // set this only after the comparison, which can take a while on a slow phone. With an earlier time, the check would already seem
    // outdated
    this.lastCheckedAt = Date.now()
    if (isSame) return now !== undefined
    if (this.hasUnsavedChanges) return this.askToOverwriteColleagueChanges(now)
    await this.reloadAndReportChanges()
    return false
  }
  /**
   * Repeats `checkServerForChanges` if the user took a while to answer a question, because colleagues may have saved changes in that time.
   */
  protected async recheckServerForChanges(): Promise<boolean> {
    while (this.selectId && this.isChangeCheckOutdated()) if (!(await this.checkServerForChanges())) return false
    return true
  }
  /** Asks whether the user wants to continue with their own changes although a colleague has changed the document. */
  protected async askToOverwriteColleagueChanges(currentVersion: VoucherLoadReply): Promise<boolean> {
    const isConfirmed = await askToContinue(DOCUMENT_CHANGED)
    if (isConfirmed) this.serverCopy.rememberVersion(currentVersion)
    return isConfirmed
  }
  /**
   * Reloads the document. If a colleague has changed it, a dialog tells the user. They could miss a short message, and approve the document
   * with the next tap.
   */
  protected async reloadAndReportChanges(): Promise<void> {
    const { checksums } = this.serverCopy
    if ((await this.init()) && !this.serverCopy.hasSameChecksums(checksums))
      await ask(DOCUMENT_CHANGED, { noCancel: true })
  }

  // ---- saving and approving ----

  protected override readonly unknownOutcomeMessage: string = '保存没有收到结果，单据可能已经生成，请先到列表中确认'

  /**
   * Saves the document, or approves it after asking the user. A rejected document is recalled instead. `beforeApproval` runs after the last
   * question, and can still stop the approval by returning false.
   */
  protected async mulitiAudit(
    body: VoucherSaveBody,
    action: DocumentAction,
    beforeApproval = async () => true,
  ): Promise<void> {
    if (action === 'NOAUDIT') await this.saveDocument(body)
    else if (this.form.state === 'REJECT') await this.callbackOrder()
    else if (this.isMultiAudit) await this.showAuditLog(body, beforeApproval)
    else if ((await ask('单据审核后不可编辑，确定审核此单据吗?')) && (await beforeApproval()))
      await this.sendForm(action, body)
  }

  /** Saves the document. Returns whether the screen then shows the saved version. */
  protected async saveDocument(body: VoucherSaveBody): Promise<boolean> {
    return (await this.askToSaveAgain()) && this.sendForm('NOAUDIT', body)
  }

  /** Sends the request for a save or an approval. Only a save contains the document: an approval applies to the version saved last. */
  protected sendSaveOrApprovalRequest(
    action: DocumentAction,
    body: VoucherSaveBody,
    decision?: AuditDecision,
  ): Promise<SaveReply> {
    if (action === 'NOAUDIT') return $http.postJSON(`${this.httpPrefix}/create`, { ...body })
    return $http.post(`${this.httpPrefix}/${this.selectId}/audit`, {
      id: this.selectId,
      voucherType: this.voucherType,
      status: decision?.state,
      refuseReason: decision?.state === 2 ? decision.refuseReason : '',
    })
  }
  /** The texts on the screen while the app waits for the response. */
  protected readonly progressTexts: Readonly<Record<DocumentAction, string>> = {
    NOAUDIT: '保存中...',
    AUDIT: '保存中...',
  }

  /**
   * Whether the response to a successful save contains the id of the document or of a server task. Without an id, it's unclear whether
   * anything was saved. Approvals need no id.
   */
  protected isSaveConfirmedByServer({ content }: SaveReply, action: DocumentAction): boolean {
    return action === 'AUDIT' || Boolean(content?.voucher?.id || content?.asyncTaskId)
  }

  /** Sends a save, an approval or a rejection, and handles the response. Returns whether the screen then shows the saved version. */
  protected async sendForm(action: DocumentAction, body: VoucherSaveBody, decision?: AuditDecision): Promise<boolean> {
    // send a rejection even if a colleague has changed the document, so that the typed reason isn't lost
    if (decision?.state !== 2 && !(await this.recheckServerForChanges())) return false
    const reply = await this.sendChange(this.progressTexts[action], () =>
      this.sendSaveOrApprovalRequest(action, body, decision),
    )
    if (this.isScreenClosed) return false
    if (action === 'AUDIT' && decision?.state !== 2 && !isFailure(reply)) this.hasUnconfirmedApproval = true
    const done = isSuccess(reply)
    // no new check is needed right after a save, because the user knows what they have saved
    if (done) this.lastCheckedAt = Date.now()
    if (reply && done && this.isSaveConfirmedByServer(reply, action)) {
      const { voucher, asyncTaskId } = reply.content ?? {}
      this.setIdAndNumber(voucher)
      // whether a new document was created is unknown until the server task has ended
      this.isCreationUnconfirmed = Boolean(asyncTaskId) && !this.selectId
      return asyncTaskId ? this.waitAndShowTaskResult(asyncTaskId, action) : this.finishSaveOrApproval(reply, action)
    }
    if (isFailure(reply)) await this.showServerError(reply)
    else if (action === 'AUDIT') {
      const { checksums } = this.serverCopy
      await this.reloadAndShowDocumentState()
      // keep comparing with the version before the reload, so that the user is told about a colleague's changes before the next approval
      if (checksums && !this.isLockedState(this.form)) this.serverCopy.checksums = checksums
    } else if (!this.selectId) toastFailure(this.unknownOutcomeMessage, 3000)
    else showFailure(reply, '保存没有收到结果', 3000)
    return false
  }

  /** Runs after the server has reported an error for a save or an approval. Checks for changes by colleagues, which may be the reason. */
  protected async checkChangesAfterServerError(): Promise<void> {
    if (this.selectId) await (this.hasUnsavedChanges ? this.fetchCurrentVersion() : this.checkServerForChanges())
  }
  /** Shows the error that the server has reported. This message comes last, so that no other message replaces it. */
  private async showServerError(reply: ResponseEnvelope | undefined): Promise<void> {
    await this.checkChangesAfterServerError()
    showFailure(reply, '保存失败', 3000)
  }

  /** Handles a successful save or approval. Returns whether the screen then shows the server's version, with nothing left to correct. */
  protected async finishSaveOrApproval({ content }: SaveReply, action: DocumentAction): Promise<boolean> {
    const exceptions = this.exceptions.findProductExceptions(content?.exceptionDetails)
    const isFlawed = exceptions !== undefined && this.changedProductsPolicy !== 'tell'
    this.updateEditorState(isFlawed ? 'flawed' : 'saved')
    if (isFlawed) void this.serverCopy.fetchAndRememberDocument()
    if (exceptions) void this.exceptions.showChangedProducts(exceptions)
    if (isFlawed) return false
    const loaded = await this.init('saved')
    if (loaded) this.showSuccessMessage(action)
    return loaded
  }

  private showSuccessMessage(action: DocumentAction): void {
    toastSuccess(action === 'AUDIT' ? this.documentStateText : '保存成功')
  }

  /**
   * Sets the id and number of a new document as soon as the server sends them. Without the id, saving again after an error would create a
   * second document.
   */
  protected setIdAndNumber(voucher: Pick<VoucherHeader, 'id' | 'no'> | undefined): void {
    if (!voucher?.id) return
    this.isCreationUnconfirmed = false
    this.selectId = String(voucher.id)
    this.form.id = this.selectId
    this.isEmployeeMissing = !this.form.purchaseId
    if (voucher.no) this.form.no = voucher.no
  }

  /**
   * The reason for the last rejection. Shown when the user is asked whether to recall the document, because the audit log of a rejected
   * document can't be opened.
   */
  private get rejectionReason(): string | undefined {
    const getTime = ({ updateAt }: AuditLogEntry) => String(updateAt ?? '')
    const rejections = this.auditLogs.filter(({ auditResult }) => Number(auditResult) !== 1)
    return rejections.sort((one, other) => getTime(one).localeCompare(getTime(other))).pop()?.refuseReason
  }

  /** Recalls a rejected document after asking the user, so that it can be edited again. */
  async callbackOrder(): Promise<void> {
    const reason = this.rejectionReason ? `驳回原因：${this.rejectionReason}\n` : ''
    if (!(await ask(`${reason}是否确认召回该单据?`))) return
    const reply = await sendWithSpinner('召回中...', () =>
      $http.post(`voucher/vouchers/${this.selectId}/callback`, { voucherType: this.voucherType }),
    )
    if (this.isScreenClosed) return
    if (isFailure(reply)) {
      // a colleague may have recalled the document first
      await this.init()
      showFailure(reply, '召回失败')
      return
    }
    const { show } = this
    this.show = false
    await this.reloadAndShowDocumentState('recalled')
    // if the response was lost, the state of the reloaded document tells whether it was recalled
    if (this.form.state !== 'REJECT') return
    this.show = show
    this.updateEditorState('saved')
  }

  private async reloadAndShowDocumentState(event?: EditorEvent): Promise<void> {
    const { length } = this.auditLogs
    if (!(await this.init(event))) return
    // "REVIEW" can be the state before and after a decision. If it's still this user's turn and the log hasn't grown, the decision was lost
    const isLost = this.form.state === 'REVIEW' && this.isUsersTurnToApprove && this.auditLogs.length === length
    if (isLost) toastFailure('请求失败')
    else toast(this.documentStateText)
  }

  get isUsersTurnToApprove(): boolean {
    return this.isMultiAudit && this.isNextAudit && !this.isClosed(this.form) && this.form.state !== 'REJECT'
  }

  /**
   * Opens the audit log, in which the user can approve or reject the document if it's their turn. `beforeApproval` runs after the user has
   * chosen to approve, and can still stop the approval by returning false.
   */
  async showAuditLog(body: VoucherSaveBody, beforeApproval = async () => true): Promise<void> {
    const decision = await openDialog(AuditLogs, { auditLogs: this.auditLogs, hasAudit: this.isNextAudit })
    if (!decision || (decision.state !== 2 && !(await beforeApproval()))) return
    await this.sendForm('AUDIT', body, decision)
  }

  // ---- tasks of the server ----

  /**
   * Waits for a server task and handles its result. `isOwnTask` is false if the user has opened the document only to view it. The task is
   * then probably a colleague's, so `onServerTaskSuccess` doesn't run.
   */
  private async waitAndShowTaskResult(taskId: string, action: DocumentAction, isOwnTask = true): Promise<boolean> {
    // `onServerTaskSuccess` runs after a server task, so `auditConfirm` must not
    this.hasUnconfirmedApproval = false
    const progress = await this.waitForServerTask(taskId)
    return !this.isScreenClosed && this.auditClose(progress, action, isOwnTask)
  }

  /** Handles the end of a server task. Returns true if the task has saved or approved the document and the screen shows the result. */
  protected async auditClose(
    progress: TaskProgress | undefined,
    action: DocumentAction,
    isOwnTask = true,
  ): Promise<boolean> {
    if (progress?.isClose) {
      if (progress.code === 2) this.hasUnsavedChanges = false
      back()
      return false
    }
    const order = flattenEnums(progress?.order ?? {})
    this.setIdAndNumber(order)
    if (progress?.code === 2 && this.selectId) {
      // fields that are missing in the task's result keep their values
      const returnedFields = Object.entries(order).filter(([, value]) => value != null)
      this.setHeader({ ...this.form, ...Object.fromEntries(returnedFields) })
      this.updateEditorState('passedOn')
      if (this.isClosed(this.form)) this.tableData = progress.details ?? this.tableData
      // who approves next isn't part of the task's result, so reload the document
      else if (!(await this.init('passedOn'))) return false
      // show a success message only if the task has returned none, because the user has already seen the task's own message
      if (isOwnTask && !progress.msg) this.showSuccessMessage(action)
      if (isOwnTask) this.onServerTaskSuccess(action)
      return true
    }
    // a save with an unknown result may have failed, so keep the changes as unsaved: the user can then save again
    if (progress?.code === -1 || (action === 'NOAUDIT' && this.selectId)) {
      this.isCreationUnconfirmed = false
      this.updateEditorState(action === 'AUDIT' ? 'auditFailed' : 'saveFailed')
      if (isOwnTask && progress?.code === -1) await this.showServerError({ message: progress.msg })
      return false
    }
    if (this.selectId) await this.init('passedOn')
    else this.isCreationUnconfirmed = true
    return false
  }
}
