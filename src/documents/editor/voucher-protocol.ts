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
  APPROVE,
  APPROVED,
  type AuditDecision,
  type AuditLogEntry,
  type DocumentAction,
  EDITING,
  type EditorState,
  type ExceptionDetails,
  type GoodsLine,
  getEnumKey,
  READ_ONLY,
  REJECTED,
  SAVE,
  SAVED,
  TASK_FAILED,
  TASK_SUCCEEDED,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import { askToContinueWithUnsavedChanges, BaseEditor } from '@/forms/edit'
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

/** The document's state as the user sees it, such as 已审核. Without `text`, no state is shown. */
export interface StateLabel {
  text?: string
  /** A CSS colour, such as `var(--good)`. */
  colour: string
}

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

/** The events that change the editor's state, each with the state that follows. */
const stateAfterEvent = {
  opened: EDITING,
  edited: EDITING,
  saved: SAVED,
  /** The document is saved, but contains products that have changed. The user must correct them before the approval. */
  savedWithErrors: EDITING,
  /** A server task for a save or an approval has ended without reporting a failure. */
  taskEnded: SAVED,
  /** A server task has failed to save the document, or its result is unknown. */
  saveFailed: EDITING,
  /** A server task has failed to approve the document. */
  auditFailed: SAVED,
  recalled: EDITING,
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

  state: EditorState = EDITING
  form: VoucherHeader = {}
  tableData: readonly Readonly<GoodsLine>[] = shallowField([])
  settingForm: VoucherSettings = {}
  options: Record<string, unknown> = {}
  orderPrefix = ''

  /** Whether the document needs the approvals of several users, one after the other. */
  isMultiAudit = false
  /** Whether this user is the next one to approve. */
  isNextAudit = false
  /** The approvals and rejections so far. */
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
    if (this.isViewingOnly) this.state = READ_ONLY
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
   * - "mustCorrect": The user must correct the lines before the approval.
   * - "showOnly": The user sees a message and can continue.
   */
  readonly changedProductsPolicy: 'mustCorrect' | 'showOnly' | 'ignore' = 'mustCorrect'
  protected abstract readonly exceptions: ProductExceptions

  abstract get stateLabel(): StateLabel
  /** The text for the document's state in messages. Some features have this text although they show no state label. */
  protected get documentStateText(): string | undefined {
    return this.stateLabel.text ?? this.form.stateText
  }

  /** Whether nobody has to edit or approve a document any more. By default, this is the case once the document is approved. */
  protected isClosed(header: VoucherHeader): boolean {
    return getEnumKey(header.state) === 'AUDIT'
  }

  /** Whether a document can't be edited: it's closed, void, waiting for the next approval, or rejected and not yet recalled. */
  private isLockedState(header: VoucherHeader): boolean {
    return ['REVIEW', 'REJECT', 'ZUOFEI'].includes(getEnumKey(header.state)) || this.isClosed(header)
  }

  /** Whether an approver has rejected the document. The user must recall it before they can edit it. */
  protected get isRejected(): boolean {
    return this.form.state === 'REJECT'
  }

  get isUsersTurnToApprove(): boolean {
    const needsApproval = !this.isClosed(this.form) && !this.isRejected
    return this.isMultiAudit && this.isNextAudit && needsApproval
  }

  /** Sets the editor's state after an event. Locked documents are always read-only, and so are documents opened only to view. */
  updateEditorState(event: EditorEvent): void {
    const isReadOnly = this.isViewingOnly || this.isLockedState(this.form)
    this.state = isReadOnly ? READ_ONLY : stateAfterEvent[event]

    const isUnsaved = event === 'edited' || event === 'saveFailed'
    this.hasUnsavedChanges = isUnsaved && this.state === EDITING
  }

  /** Marks the document as changed but not saved. Must run after every change by the user. */
  markAsEdited(): void {
    this.updateEditorState('edited')
  }

  /** Also true for locked documents, such as approved ones. */
  override get readonly(): boolean {
    return this.state === READ_ONLY || super.readonly
  }

  /** Returns whether the user can change the lines now. If a server task is running, its dialog opens again. */
  protected ensureLinesEditable(): boolean {
    this.serverTask?.showProgressDialog()
    return !this.readonly
  }

  // ---- the document ----

  /** Whether the document has no id yet, because it hasn't been saved on the server. */
  get isNewDocument(): boolean {
    return !this.selectId
  }

  /**
   * The start of the message that is shown if loading fails. After a save, it also says that the document was saved, so that the user
   * doesn't enter everything again.
   */
  get loadErrorMessageStart(): string {
    return this.state === SAVED ? '单据已保存，但' : '单据'
  }

  /** The document's number. Until the server has assigned one, this is the prefix for this type of document, followed by zeros. */
  get displayedDocumentNumber(): string {
    return this.form.no || `${this.orderPrefix}000000000000000`
  }

  protected fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const query = { id: this.selectId, voucherType: this.voucherType }
    return $http.get(this.httpPrefix + path, query)
  }

  /** Loads the document, and returns whether that succeeded. `event` is the reason for the load, such as "recalled". */
  async init(event?: EditorEvent): Promise<boolean> {
    // by default, a saved document still counts as saved after the load
    const reason = event ?? (this.state === SAVED ? 'saved' : 'opened')

    // a response without lines counts as failed, because the next save would delete the lines on the server
    const isComplete = ({ details }: VoucherLoadReply) => this.isNewDocument || Array.isArray(details)
    const content = await this.loadContent(() => this.fetchVoucher(), isComplete)
    if (!content) return false

    try {
      this.applyLoadedDocument(content, reason)
    } catch (error) {
      this.loading = 'failed'
      throw error
    }
    return true
  }

  /** Shows a loaded document in the editor, and then the progress of its server task, or the products that have changed. */
  private applyLoadedDocument(content: VoucherLoadReply, event: EditorEvent): void {
    this.fillInLoadedContent(content)
    this.serverCopy.rememberVersion(content)
    this.loading = 'done'
    this.updateEditorState(event)

    const taskId = this.findRunningTaskId(content)
    if (taskId) {
      this.showTaskOfLoadedDocument(taskId)
      return
    }

    const changedProducts = this.exceptions.findChangedProducts(content.exceptionDetails)
    if (changedProducts && !this.readonly) void this.exceptions.showChangedProducts(changedProducts)
  }

  /** Shows the progress and result of a server task that was already running when the document was loaded. */
  private showTaskOfLoadedDocument(taskId: string): void {
    // a user who only views the document probably hasn't started the task
    const isOwnTask = !this.isViewingOnly
    // The server doesn't tell whether the task saves or approves. Assume an approval: if it fails, the document still counts as saved.
    void this.waitAndShowTaskResult(taskId, APPROVE, isOwnTask)
  }

  /** Fills in the settings, the header and the lines of a loaded document. Then `initFormTable` does what only this feature needs. */
  private fillInLoadedContent(content: VoucherLoadReply): void {
    // these come first, because `setHeader` needs the settings, and must know whether it's this user's turn to approve
    this.orderPrefix = content.orderPrefix ?? ''
    this.updateAuditState(content)
    if (content.optionData) this.options = content.optionData
    if (content.settings) this.settingForm = parseSettings(content.settings)

    this.setHeader(flattenEnums(content.voucher ?? {}))
    this.tableData = this.isNewDocument ? [] : (content.details ?? [])
    // the settings contain the default costs, and the header those of this document
    this.settingForm.costList = getAdditionalCosts(this.form, this.settingForm)
    this.initFormTable(content)
  }

  /** Remembers whether it's this user's turn to approve, and the log of earlier decisions. */
  private updateAuditState({ isMultiAudit, isNextAudit, auditLogs }: VoucherLoadReply): void {
    this.isMultiAudit = Boolean(isMultiAudit)
    this.isNextAudit = Boolean(isNextAudit)
    this.auditLogs = auditLogs ?? []
  }

  /** Returns the id of the server task that is processing the document. */
  private findRunningTaskId({ taskId, asyncTaskId }: VoucherLoadReply): string | undefined {
    if (this.isNewDocument) return undefined
    // the server may send the id in either field, and still report a task that has just ended
    const id = taskId || asyncTaskId
    return id && !isSameId(id, this.lastEndedTaskId) ? id : undefined
  }

  /**
   * The day on which the header was loaded. The app uses it to notice that the default date of a new document is out of date. Empty once
   * the user has chosen a date.
   */
  defaultDateSetOn = ''
  /** Whether the document still has the default date. If so, the app keeps the date up to date. */
  get hasDefaultDate(): boolean {
    return this.defaultDateSetOn !== ''
  }
  /** Makes sure that the app no longer changes the document's date, because the user has chosen it. */
  keepChosenDate(): void {
    this.defaultDateSetOn = ''
  }
  /** Whether this user has sent an approval, but no header from the server has shown yet that it was carried out. */
  private isApprovalUnconfirmed = false

  /** Replaces the header with one from the server. The new header can confirm an approval that this user has sent. */
  setHeader(header: VoucherHeader): void {
    this.form = header
    this.defaultDateSetOn = getToday()
    this.isEmployeeMissing = !header.purchaseId

    const isApprovalCarriedOut = this.isLockedState(header) && !this.isUsersTurnToApprove
    if (this.isApprovalUnconfirmed && isApprovalCarriedOut) this.finishApproval()
  }
  /** Runs the feature's next step after this user's approval, unless a colleague has to approve the document, too. */
  private finishApproval(): void {
    this.isApprovalUnconfirmed = false
    const isFullyApproved = this.isClosed(this.form)
    if (isFullyApproved) this.auditConfirm()
  }

  // ---- changes by colleagues ----

  /**
   * Shows unsaved changes as read-only because the document can no longer be changed. Tells the user the `reason`, which is by default the
   * document's state, such as 已审核.
   */
  abstract showDraftAsReadOnly(draft: VoucherHeader, lines: readonly GoodsLine[], reason?: string): Promise<void>
  /** Returns whether the user can continue. After a colleague's approval, for example, unsaved changes become read-only. */
  protected async ensureUserCanContinue(currentHeader: VoucherHeader): Promise<boolean> {
    const isTooLateToSave = this.hasUnsavedChanges && this.isLockedState(currentHeader)
    if (isTooLateToSave) await this.lockUnsavedChanges(currentHeader)
    return !isTooLateToSave
  }
  /** Replaces the header with the server's, which contains the document's new state, and shows the user's own version as read-only. */
  private async lockUnsavedChanges(currentHeader: VoucherHeader): Promise<void> {
    const { form: draft, tableData: lines } = this
    this.setHeader(currentHeader)
    await this.showDraftAsReadOnly(draft, lines)
  }

  /** Loads the server's current version, to look for changes by colleagues. If the user can't continue, returns undefined. */
  protected async loadCurrentVersionOrShowError(): Promise<VoucherLoadReply | undefined> {
    const reply = await this.loadVersionAfterRunningTask()
    if (this.isScreenClosed) return undefined

    const content = getContent(reply)
    if (!content?.details || !content.voucher) {
      await this.handleFailedVersionCheck(reply)
      return undefined
    }

    const canContinue = await this.ensureUserCanContinue(flattenEnums(content.voucher))
    if (!canContinue) return undefined

    // a colleague may have approved the document, so that it is now this user's turn
    this.updateAuditState(content)
    return content
  }
  /** Loads the document. If a server task, probably a colleague's, is changing it, waits until the task ends, and loads it again. */
  private async loadVersionAfterRunningTask(): Promise<ResponseEnvelope<VoucherLoadReply> | undefined> {
    const reply = await loadWithSpinner('加载中', () => this.fetchVoucher())
    const content = getContent(reply)
    const taskId = content && this.findRunningTaskId(content)
    if (!taskId || this.isScreenClosed) return reply

    await this.waitForServerTask(taskId)
    return this.isScreenClosed ? undefined : this.loadVersionAfterRunningTask()
  }
  /** Tells the user that the document couldn't be loaded. If it was deleted, for example, their unsaved changes become read-only. */
  private async handleFailedVersionCheck(reply: ResponseEnvelope | undefined): Promise<void> {
    showFailure(reply, '保存失败', 3000)

    // after a lost connection, there is no reply, and the user can try again
    const hasServerRefused = isFailure(reply)
    if (hasServerRefused && this.hasUnsavedChanges) {
      await this.showDraftAsReadOnly(this.form, this.tableData, '无法打开')
    }
  }

  /**
   * Returns whether a save or an approval can continue. Tells the user about changes by colleagues, and may ask whether to overwrite them.
   * Must run before any other question, and before anything is sent.
   */
  protected async ensureNoUnseenChangesByColleagues(): Promise<boolean> {
    if (this.isNewDocument) return true

    const currentVersion = await this.loadCurrentVersionOrShowError()
    if (!currentVersion) return false

    const isUnchanged = this.serverCopy.isRememberedVersion(currentVersion)
    // the time until the next check starts here, because the comparison can take seconds on a slow phone
    this.lastCheckedAt = Date.now()
    if (isUnchanged) return true

    if (this.hasUnsavedChanges) return this.askToOverwriteColleagueChanges(currentVersion)
    await this.reloadAndReportChanges()
    return false
  }
  /** Checks for changes by colleagues again if the user took a while to answer a question. Returns whether to continue. */
  protected async ensureNoNewChangesAfterQuestion(): Promise<boolean> {
    // a loop, because the check can ask a question, too
    while (!this.isNewDocument && this.isChangeCheckOutdated()) {
      const canContinue = await this.ensureNoUnseenChangesByColleagues()
      if (!canContinue) return false
    }
    return true
  }
  /** Asks whether the user wants to continue with their own changes although a colleague has changed the document. */
  protected async askToOverwriteColleagueChanges(currentVersion: VoucherLoadReply): Promise<boolean> {
    const isConfirmed = await askToContinueWithUnsavedChanges(DOCUMENT_CHANGED)
    if (isConfirmed) this.serverCopy.rememberVersion(currentVersion)
    return isConfirmed
  }
  /** Reloads the document, and tells the user if a colleague has changed it. */
  protected async reloadAndReportChanges(): Promise<void> {
    const { checksums: checksumsBeforeReload } = this.serverCopy
    const isLoaded = await this.init()
    const hasChanged = isLoaded && !this.serverCopy.hasSameChecksums(checksumsBeforeReload)
    // the user could miss a short message, and approve the document with the next tap
    if (hasChanged) await ask(DOCUMENT_CHANGED, { noCancel: true })
  }

  // ---- saving and approving ----

  protected override readonly unknownOutcomeMessage: string = '未收到保存结果，单据可能已生成，请先到列表中确认'

  /** Saves or approves the document. `beforeApproval` runs after the last question, and can still stop the approval. */
  protected async mulitiAudit(
    body: VoucherSaveBody,
    action: DocumentAction,
    beforeApproval = async () => true,
  ): Promise<void> {
    if (action === SAVE) await this.saveDocument(body)
    else await this.approveDocument(body, beforeApproval)
  }

  /** Approves the document if the user confirms it. Documents that need several approvals show the earlier ones first. */
  private async approveDocument(body: VoucherSaveBody, beforeApproval: () => Promise<boolean>): Promise<void> {
    // a rejected document must be recalled before it can be approved
    if (this.isRejected) return this.callbackOrder()
    if (this.isMultiAudit) return this.showAuditLog(body, beforeApproval)

    const isConfirmed = await ask('单据审核后不可编辑，确定审核此单据吗?')
    if (isConfirmed && (await beforeApproval())) await this.sendForm(APPROVE, body)
  }

  /** Saves the document. Returns whether the screen then shows the saved version. */
  protected async saveDocument(body: VoucherSaveBody): Promise<boolean> {
    const shouldSave = await this.askAboutPossibleDuplicate()
    return shouldSave && this.sendForm(SAVE, body)
  }

  /** Opens the audit log, in which the user can approve or reject the document if it's their turn. */
  async showAuditLog(body: VoucherSaveBody, beforeApproval = async () => true): Promise<void> {
    const { auditLogs, isNextAudit: canDecide } = this
    const decision = await openDialog(AuditLogs, { auditLogs, hasAudit: canDecide })
    if (!decision) return

    if (isRejection(decision)) await this.sendRejection(body, decision)
    else if (await beforeApproval()) await this.sendForm(APPROVE, body, decision)
  }

  /** Sends a rejection, even if a colleague has changed the document: otherwise, the reason that the user has typed would be lost. */
  private async sendRejection(body: VoucherSaveBody, decision: AuditDecision): Promise<void> {
    // the server expects a rejection in the same format as an approval
    const reply = await this.sendAction(APPROVE, body, decision)
    if (!this.isScreenClosed) await this.handleResponse(reply, APPROVE)
  }

  /**
   * Sends a save or an approval, unless the user stops because of changes by colleagues. Returns whether the screen then shows the saved
   * version. `decision` is the user's choice in the audit log, if there is one.
   */
  protected async sendForm(action: DocumentAction, body: VoucherSaveBody, decision?: AuditDecision): Promise<boolean> {
    const canSend = await this.ensureNoNewChangesAfterQuestion()
    if (!canSend) return false

    const reply = await this.sendAction(action, body, decision)
    if (this.isScreenClosed) return false

    // without a clear response, the server may still have approved the document: the next header shows it
    const mayBeApproved = action === APPROVE && !isFailure(reply)
    if (mayBeApproved) this.isApprovalUnconfirmed = true
    return this.handleResponse(reply, action)
  }
  private sendAction(action: DocumentAction, body: VoucherSaveBody, decision?: AuditDecision) {
    return this.sendChange(this.progressTexts[action], () => this.sendSaveOrApprovalRequest(action, body, decision))
  }

  /** Handles the response to a save, an approval or a rejection. Returns whether the screen then shows the saved version. */
  private async handleResponse(reply: SaveReply | undefined, action: DocumentAction): Promise<boolean> {
    // no new check for changes by colleagues is needed right after a save, because the user knows what they have saved
    if (isSuccess(reply)) this.lastCheckedAt = Date.now()

    // a response can report success without any proof that the document was saved
    const isConfirmed = reply && isSuccess(reply) && this.isSaveConfirmedByServer(reply, action)
    if (isConfirmed) return this.handleSuccess(reply, action)

    await this.showErrorOrUnknownOutcome(reply, action)
    return false
  }

  /** Handles the response to a successful save or approval. Returns whether the screen then shows the saved version. */
  private async handleSuccess(reply: SaveReply, action: DocumentAction): Promise<boolean> {
    const { voucher, asyncTaskId } = reply.content ?? {}
    this.markAsCreated(voucher)
    if (!asyncTaskId) {
      this.isCreationUnconfirmed = false
      return this.finishSaveOrApproval(reply, action)
    }

    // the server continues in the background, and may not have created a new document yet
    this.isCreationUnconfirmed = this.isNewDocument
    return this.waitAndShowTaskResult(asyncTaskId, action)
  }

  /** Sends a save, an approval or a rejection. Only a save contains the document: the others apply to the version that was saved last. */
  protected sendSaveOrApprovalRequest(
    action: DocumentAction,
    body: VoucherSaveBody,
    decision?: AuditDecision,
  ): Promise<SaveReply> {
    if (action === SAVE) return $http.postJSON(`${this.httpPrefix}/create`, { ...body })
    return $http.post(`${this.httpPrefix}/${this.selectId}/audit`, {
      id: this.selectId,
      voucherType: this.voucherType,
      status: decision?.state,
      refuseReason: isRejection(decision) ? decision?.refuseReason : '',
    })
  }
  /** The texts on the screen while the app waits for the response. */
  protected readonly progressTexts: Readonly<Record<DocumentAction, string>> = {
    [SAVE]: '保存中...',
    [APPROVE]: '保存中...',
  }

  /**
   * Whether a response proves the save, because it contains the id of the document or of a server task. Approvals need no id. Features must
   * override this if the server's response to their saves contains no id.
   */
  protected isSaveConfirmedByServer({ content }: SaveReply, action: DocumentAction): boolean {
    return action === APPROVE || Boolean(content?.voucher?.id || content?.asyncTaskId)
  }

  /** Takes over the id and number from the server. Without the id, saving a new document again would create a second one. */
  protected markAsCreated(voucher: Pick<VoucherHeader, 'id' | 'no'> | undefined): void {
    if (!voucher?.id) return
    this.isCreationUnconfirmed = false
    this.selectId = String(voucher.id)
    this.form.id = this.selectId
    if (voucher.no) this.form.no = voucher.no
    // the first save disables most pickers, but a missing employee can still be added
    this.isEmployeeMissing = !this.form.purchaseId
  }

  /** Handles a successful save or approval. Returns whether the screen then shows the server's version, with nothing left to correct. */
  protected async finishSaveOrApproval({ content }: SaveReply, action: DocumentAction): Promise<boolean> {
    const changedProducts = this.exceptions.findChangedProducts(content?.exceptionDetails)
    if (changedProducts && this.changedProductsPolicy === 'mustCorrect') {
      this.letUserCorrectLines(changedProducts)
      return false
    }

    // even if the reload below fails, the document counts as saved
    this.updateEditorState('saved')
    // only for the user's information, so the reload doesn't wait until they close the dialog
    if (changedProducts) void this.exceptions.showChangedProducts(changedProducts)
    const isLoaded = await this.init('saved')
    if (isLoaded) this.showSuccessMessage(action)
    return isLoaded
  }

  /** Shows the products that have changed in the catalogue. The document is saved, but the user must correct their lines and save again. */
  private letUserCorrectLines(changedProducts: ExceptionDetails): void {
    this.updateEditorState('savedWithErrors')
    void this.serverCopy.fetchAndRememberDocument()
    void this.exceptions.showChangedProducts(changedProducts)
  }

  private showSuccessMessage(action: DocumentAction): void {
    toastSuccess(action === APPROVE ? this.documentStateText : '保存成功')
  }

  /** Tells the user that the server has reported an error, or that it's unknown whether the save or approval has succeeded. */
  private async showErrorOrUnknownOutcome(reply: SaveReply | undefined, action: DocumentAction): Promise<void> {
    if (isFailure(reply)) {
      await this.showServerError(reply)
    } else if (action === APPROVE) {
      await this.reloadAfterUnansweredApproval()
    } else if (this.isNewDocument) {
      // another save could create a duplicate
      toastFailure(this.unknownOutcomeMessage, 3000)
    } else {
      // the user can simply save an existing document again
      showFailure(reply, '未收到保存结果', 3000)
    }
  }

  /** Reloads the document to see whether the server has approved or rejected it. If not, the user can try again. */
  private async reloadAfterUnansweredApproval(): Promise<void> {
    const { checksums: versionSeenByUser } = this.serverCopy
    await this.reloadAndShowDocumentState()

    // The reload may have loaded changes by colleagues, but only tells the user the document's state. So the next approval must still
    // compare the document with the version that the user saw before.
    const canApproveAgain = !this.isLockedState(this.form)
    if (versionSeenByUser && canApproveAgain) this.serverCopy.checksums = versionSeenByUser
  }

  /** Shows the error that the server has reported. This message comes last, so that no other message replaces it. */
  private async showServerError(reply: ResponseEnvelope | undefined): Promise<void> {
    await this.showChangesAfterServerError()
    showFailure(reply, '保存失败', 3000)
  }
  /** Shows changes by colleagues after the server has reported an error for a save or an approval, because they may be the reason. */
  protected async showChangesAfterServerError(): Promise<void> {
    if (this.isNewDocument) return
    if (this.hasUnsavedChanges) await this.loadCurrentVersionOrShowError()
    else await this.ensureNoUnseenChangesByColleagues()
  }

  /** Recalls a rejected document after asking the user, so that it can be edited again. */
  async callbackOrder(): Promise<void> {
    const reason = this.rejectionReason ? `驳回原因：${this.rejectionReason}\n` : ''
    const isConfirmed = await ask(`${reason}是否确认召回该单据?`)
    if (!isConfirmed) return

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

    // even without a response, the server may have recalled the document: the reload shows it
    await this.reloadAfterRecall()
  }

  /** Reloads a document after its recall. The user can then edit it, even if they have opened it only to view. */
  private async reloadAfterRecall(): Promise<void> {
    const wasOpenedToView = this.isViewingOnly
    // set this before the reload, which updates the editor's state
    this.isViewingOnly = false
    await this.reloadAndShowDocumentState('recalled')

    // the server may not have received the recall
    const hasRecallFailed = this.isRejected
    if (hasRecallFailed) this.isViewingOnly = wasOpenedToView
  }

  /** The reason for the last rejection. The question whether to recall the document shows it, because its audit log can't be opened. */
  private get rejectionReason(): string | undefined {
    const getTime = ({ updateAt }: AuditLogEntry) => String(updateAt ?? '')
    const rejections = this.auditLogs.filter(({ auditResult }) => Number(auditResult) !== APPROVED)
    rejections.sort((one, other) => getTime(one).localeCompare(getTime(other)))
    return rejections.pop()?.refuseReason
  }

  /** Reloads the document after an approval or a recall, and tells the user its state, such as 已审核, or that the approval was lost. */
  private async reloadAndShowDocumentState(event?: EditorEvent): Promise<void> {
    const decisionCount = this.auditLogs.length
    const isLoaded = await this.init(event)
    if (!isLoaded) return

    // between several approvals, the state is always "REVIEW", so only the log shows whether the server has received this one
    const hasNewDecision = this.auditLogs.length !== decisionCount
    const isStillUsersTurn = this.form.state === 'REVIEW' && this.isUsersTurnToApprove
    const wasApprovalLost = isStillUsersTurn && !hasNewDecision
    if (wasApprovalLost) toastFailure('请求失败')
    else toast(this.documentStateText)
  }

  // ---- tasks of the server ----

  /** Waits until a server task has saved or approved the document, and shows the result. */
  private async waitAndShowTaskResult(taskId: string, action: DocumentAction, isOwnTask = true): Promise<boolean> {
    // the task's result confirms the approval, so the next header needn't
    this.isApprovalUnconfirmed = false
    const progress = await this.waitForServerTask(taskId)
    if (this.isScreenClosed) return false
    return this.auditClose(progress, action, isOwnTask)
  }

  /**
   * Shows the result of a server task that was saving or approving the document. `isOwnTask` is false if a colleague may have started the
   * task. Returns whether the screen shows the new version.
   */
  protected async auditClose(
    progress: TaskProgress | undefined,
    action: DocumentAction,
    isOwnTask = true,
  ): Promise<boolean> {
    const hasSucceeded = progress?.code === TASK_SUCCEEDED
    if (progress?.isClose) {
      this.closeAfterTask(hasSucceeded)
      return false
    }

    if (progress?.order) this.markAsCreated(flattenEnums(progress.order))
    // a new document can only be shown if the task has returned its id
    const canShowDocument = hasSucceeded && !this.isNewDocument
    if (canShowDocument) return this.showSuccessfulTask(progress, action, isOwnTask)

    if (progress?.code === TASK_FAILED) await this.handleFailedTask(progress, action, isOwnTask)
    else await this.handleUnknownTaskResult(action)
    return false
  }

  private closeAfterTask(hasSucceeded: boolean): void {
    // after a failure, the changes stay on the phone as a draft
    if (hasSucceeded) this.hasUnsavedChanges = false
    back()
  }

  private async handleFailedTask({ msg }: TaskProgress, action: DocumentAction, isOwnTask: boolean): Promise<void> {
    this.markAsFailed(action)
    if (isOwnTask) await this.showServerError({ message: msg })
  }

  /** Lets the user try again after a server task that has failed or may have failed. After a save, their changes count as unsaved again. */
  private markAsFailed(action: DocumentAction): void {
    this.isCreationUnconfirmed = false
    this.updateEditorState(action === APPROVE ? 'auditFailed' : 'saveFailed')
  }

  /** Lets the user continue after a server task that may or may not have saved or approved the document. */
  private async handleUnknownTaskResult(action: DocumentAction): Promise<void> {
    if (this.isNewDocument) {
      // the next save then asks first, because it could create a duplicate
      this.isCreationUnconfirmed = true
    } else if (action === SAVE) {
      // don't reload, because the user's changes may not be on the server: they can save them again
      this.markAsFailed(SAVE)
    } else {
      // the reloaded document shows whether it was approved
      await this.init('taskEnded')
    }
  }

  /** Shows the document that a server task has saved or approved. Returns false if the document can't be reloaded. */
  private async showSuccessfulTask(
    progress: TaskProgress,
    action: DocumentAction,
    isOwnTask: boolean,
  ): Promise<boolean> {
    const newHeaderFields = removeMissingValues(flattenEnums(progress.order ?? {}))
    this.setHeader({ ...this.form, ...newHeaderFields })
    // even if the reload below fails, the document counts as saved
    this.updateEditorState('taskEnded')

    const isFullyApproved = this.isClosed(this.form)
    if (isFullyApproved) {
      this.tableData = progress.details ?? this.tableData
    } else {
      // the task's result doesn't tell who approves next, so reload the document
      const isLoaded = await this.init('taskEnded')
      if (!isLoaded) return false
    }

    if (isOwnTask) this.finishOwnTask(progress, action)
    return true
  }

  /** Reports the success to the user who has started the task, and runs the feature's next step. */
  private finishOwnTask({ msg }: TaskProgress, action: DocumentAction): void {
    const hasShownTaskMessage = Boolean(msg)
    if (!hasShownTaskMessage) this.showSuccessMessage(action)
    this.onServerTaskSuccess(action)
  }
}

const isRejection = (decision: AuditDecision | undefined): boolean => decision?.state === REJECTED

const removeMissingValues = (header: VoucherHeader): VoucherHeader =>
  Object.fromEntries(Object.entries(header).filter(([, value]) => value != null))
