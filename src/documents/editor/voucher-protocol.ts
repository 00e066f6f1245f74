import { shallowField } from '@/common/behaviour'
import { today } from '@/common/date-helper'
import {
  $http,
  getContent,
  isFailure,
  isSuccess,
  loadWithMask,
  type ResponseEnvelope,
  sendWithMask,
  showFailure,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import {
  type Action,
  type AuditDecision,
  type AuditLogEntry,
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
import { ask, open } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { getDocumentCosts } from '@/rules/costs'
import type { ProductExceptions } from './exceptions'
import { DOCUMENT_CHANGED, EDITABLE_LINE_FIELDS, ServerCopy } from './server-copy'

export type SaveReply = ResponseEnvelope<{
  voucher?: { id?: string; no?: string }
  exceptionDetails?: Record<string, unknown>
  asyncTaskId?: string
}>

/** The properties of a feature's documents that its list and its editor share. The list declares them. */
export interface DocumentKind {
  /** For example "其他入库单". */
  title: string
  voucherType?: string
  /**
   * The kind of price that the documents show. Users without the permission for this kind see no prices, amounts and totals. Null
   * shows them to everybody, as in documents that set prices.
   */
  priceKind: PriceKind | null
}

/** The events that change the state of an open document, each with the editor's state afterwards. */
const stateAfterEvent = {
  opened: '1',
  edited: '1',
  saved: '2',
  /** Saved, but the user must first correct products that have changed. */
  flawed: '1',
  /** A server task has saved the document, or has approved it while another user must still approve it. */
  passedOn: '2',
  /** A server task has failed to save or to approve the document. */
  saveFailed: '1',
  auditFailed: '2',
  recalled: '1',
} as const
export type EditorEvent = keyof typeof stateAfterEvent

/**
 * Loads, saves, approves and recalls documents, and keeps the state of their editor. The state changes only with the events that
 * are passed to `updateState`, never by watching the data. Features with requests of their own override a step: `mulitiAudit` asks
 * the user, `post` sends the request, and `handleSuccess` handles its success.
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
  abstract readonly headerRows: readonly { readonly field: string; readonly beside?: readonly string[] }[]
  /**
   * The fields that users can type or choose in a line, under any settings of the header. A colleague's change is only noticed in
   * these: other fields, such as the stock, change by themselves.
   */
  readonly lineFields: readonly (keyof GoodsLine)[] = EDITABLE_LINE_FIELDS
  /** Whether the server has no handler (employee in charge) for the document. One can then be chosen even if other fields are final. */
  lacksHandler = false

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
  /** Returns the kind of a line's price or, without a line, of the document's totals. */
  priceKind(_line?: GoodsLine): PriceKind | null {
    return this.documentKind.priceKind
  }

  // ---- what a feature can add ----

  /** Runs after a load has filled the header, lines and settings. */
  protected initFormTable(_content: VoucherLoadReply): void {}
  /** Runs when the server confirms that this user's approval has finished the document. After a server task, `taskDone` runs instead. */
  protected auditConfirm(): void {}
  /** Runs after a server task of this user has saved or approved the document. */
  protected taskDone(_action: Action): void {}
  /**
   * What to do about products that have changed since they were entered. "mend": the user must correct them first. "tell": the
   * user is told and can continue.
   */
  readonly changedProductsPolicy: 'mend' | 'tell' | 'ignore' = 'mend'
  protected abstract readonly exceptions: ProductExceptions

  /** The label for the document's state, and its colour. */
  abstract get stateLabel(): readonly [text: string | undefined, colour: string]
  /** The document's state as a text for messages, even if the screen shows no label for it. */
  protected get stateMessage(): string | undefined {
    return this.stateLabel[0] ?? this.form.stateText
  }

  /** Whether the work on a document is finished. By default that is so once it is approved. */
  protected isClosed(header: VoucherHeader): boolean {
    return getEnumKey(header.state) === 'AUDIT'
  }

  /** Whether a document is locked: it is finished, void, waiting for the next approval, or rejected and not yet recalled. */
  private isLockedState(header: VoucherHeader): boolean {
    return ['REVIEW', 'REJECT', 'ZUOFEI'].includes(getEnumKey(header.state)) || this.isClosed(header)
  }

  /** Sets the editor's state after an event. Locked documents, and documents opened to view, are always read-only. */
  updateState(event: EditorEvent): void {
    this.state = this.show || this.isLockedState(this.form) ? '3' : stateAfterEvent[event]
    this.unsaved = this.state === '1' && (event === 'edited' || event === 'saveFailed')
  }

  // ---- the document ----

  /** Locked documents, such as approved ones, are read-only, too. */
  override get readonly(): boolean {
    return this.state === '3' || super.readonly
  }

  /** Returns whether the user can change the lines now. If a server task prevents it, its dialog is shown again. */
  protected mayEdit(): boolean {
    this.task?.show()
    return !this.readonly
  }

  /**
   * The beginning of the message that the document didn't load. After a save, the message also says that the document was saved:
   * otherwise the user might enter it again.
   */
  get loadFailureSubject(): string {
    return this.state === '2' ? '单据已保存，但' : '单据'
  }

  /** The document's number or, until it has one, the prefix of such numbers followed by zeros. */
  get displayedNumber(): string {
    return this.form.no || `${this.orderPrefix}000000000000000`
  }

  /** Records that the user has made a change that isn't saved yet. */
  markAsEdited(): void {
    this.updateState('edited')
  }

  protected fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const query = { id: this.selectId, voucherType: this.voucherType }
    return $http.get(this.httpPrefix + path, query)
  }

  /** Loads the document, and sets the editor's state by the event that caused the load. By default, a saved document stays saved. */
  async init(event: EditorEvent = this.state === '2' ? 'saved' : 'opened'): Promise<boolean> {
    const content = await this.loadContent(
      () => this.fetchVoucher(),
      // a response without lines counts as failed: the next save would delete the lines on the server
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

  /** Whether this user has sent an approval whose result isn't known yet. The response or the next load may have been lost. */
  private hasUnconfirmedApproval = false

  /** The day, by the phone's clock, on which the document got its default date; empty once the user has chosen a date. */
  datedOn = ''

  /** Takes over the header from the server. */
  setHeader(header: VoucherHeader): void {
    this.form = header
    this.datedOn = today()
    this.lacksHandler = !header.purchaseId
    // if it is still this user's turn, the server hasn't carried out the approval yet
    if (!this.hasUnconfirmedApproval || !this.isLockedState(header) || this.isUsersTurn) return
    this.hasUnconfirmedApproval = false
    if (this.isClosed(header)) this.auditConfirm()
  }

  /** Returns the id of the server task that is working on the document, unless the app already knows that the task has ended. */
  private findRunningTask({ taskId, asyncTaskId }: VoucherLoadReply): string | undefined {
    const id = this.selectId && (taskId || asyncTaskId)
    return id && !isSameId(id, this.lastEndedTaskId) ? id : undefined
  }

  /** Takes over whose turn it is to approve, and the decisions so far. */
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
    this.settingForm.costList = getDocumentCosts(this.form, this.settingForm)
    this.initFormTable(content)
    this.serverCopy.remember(content)
    this.loading = 'done'
    this.updateState(event)

    const taskId = this.findRunningTask(content)
    if (taskId) void this.followTask(taskId, 'AUDIT', !this.show)
    const exceptions = this.exceptions.findInResponse(content.exceptionDetails)
    if (exceptions && !this.readonly) void this.exceptions.show(exceptions)
  }

  // ---- changes by colleagues ----

  /** Shows the user's changes as read-only because the document can no longer be changed, and says why. */
  abstract showReadOnlyDraft(form: VoucherHeader, lines: readonly GoodsLine[]): Promise<void>
  /**
   * Returns whether the user's changes can still be saved, by the current header on the server; a deleted document has none. If
   * not, shows the changes as read-only.
   */
  protected async checkStillEditable(header?: VoucherHeader): Promise<boolean> {
    if (!this.unsaved || (header && !this.isLockedState(header))) return true
    const { form, tableData } = this
    if (header) this.setHeader(header)
    else this.loading = 'failed'
    await this.showReadOnlyDraft(form, tableData)
    return false
  }

  /** Reads the server's current version of the document. Returns nothing if the user can't continue, after telling them why. */
  protected async fetchCurrentVersion(): Promise<VoucherLoadReply | undefined> {
    const reply = await loadWithMask('加载中', () => this.fetchVoucher())
    if (this.left) return undefined
    const now = getContent(reply)
    const taskId = now && this.findRunningTask(now)
    if (taskId) {
      // a colleague's server task is still changing the document, so wait for it and read again
      await this.waitForTask(taskId)
      return this.left ? undefined : this.fetchCurrentVersion()
    }
    const header = now?.details && now.voucher && flattenEnums(now.voucher)
    // say why the document can't be opened: the reason may be temporary
    if (!header) showFailure(reply, '保存失败', 3000)
    if ((header || isFailure(reply)) && !(await this.checkStillEditable(header))) return undefined
    if (!now || !header) return undefined
    // the state is "in review" throughout a multi-step approval, so it doesn't tell who has decided in the meantime
    this.updateAuditState(now)
    return now
  }

  /**
   * Checks the server's version of a saved document before anything is asked or sent, so that nobody overwrites or approves changes
   * that they haven't seen. Returns whether to continue.
   */
  protected async checkForChanges(): Promise<boolean> {
    if (!this.selectId) return true
    const now = await this.fetchCurrentVersion()
    const isSame = !now || this.serverCopy.isUnchanged(now)
    // set after the comparison, because comparing a long document takes a slow phone some time
    this.lastCheckedAt = Date.now()
    if (isSame) return now !== undefined
    if (this.unsaved) return this.confirmOverwrite(now)
    await this.showCurrentVersion()
    return false
  }
  /** Repeats that check if the user took a while to answer a question, because colleagues may have saved changes since. */
  protected async recheckForChanges(): Promise<boolean> {
    while (this.selectId && this.isStale()) if (!(await this.checkForChanges())) return false
    return true
  }
  /** Asks whether the user wants to continue with their own changes although a colleague has changed the document. */
  protected async confirmOverwrite(now: VoucherLoadReply): Promise<boolean> {
    const goesOn = await askToContinue(DOCUMENT_CHANGED)
    if (goesOn) this.serverCopy.remember(now)
    return goesOn
  }
  /**
   * Loads the current version. If a colleague has changed the document, a dialog says so: the user must not miss it, because the
   * next tap may approve the document.
   */
  protected async showCurrentVersion(): Promise<void> {
    const { checksums } = this.serverCopy
    if ((await this.init()) && !this.serverCopy.hasSameChecksums(checksums))
      await ask(DOCUMENT_CHANGED, { noCancel: true })
  }

  // ---- saving and approving ----

  protected override readonly unknownOutcomeMessage: string = '保存没有收到结果，单据可能已经生成，请先到列表中确认'

  /**
   * Sends a save, or asks the questions before an approval and then sends that. `mayPass` runs after the last question, and can
   * still stop the approval.
   */
  protected async mulitiAudit(body: VoucherSaveBody, action: Action, mayPass = async () => true): Promise<void> {
    if (action === 'NOAUDIT') await this.save(body)
    else if (this.form.state === 'REJECT') await this.callbackOrder()
    else if (this.isMultiAudit) await this.showAuditLog(body, mayPass)
    else if ((await ask('单据审核后不可编辑，确定审核此单据吗?')) && (await mayPass()))
      await this.sendForm(action, body)
  }

  /** Saves the document. Returns true if the server then has the same version as the screen. */
  protected async save(body: VoucherSaveBody): Promise<boolean> {
    return (await this.maySaveAgain()) && this.sendForm('NOAUDIT', body)
  }

  /** Sends the request. A save contains the whole document; an approval refers to the version that was saved last. */
  protected post(action: Action, body: VoucherSaveBody, decision?: AuditDecision): Promise<SaveReply> {
    if (action === 'NOAUDIT') return $http.postJSON(`${this.httpPrefix}/create`, { ...body })
    return $http.post(`${this.httpPrefix}/${this.selectId}/audit`, {
      id: this.selectId,
      voucherType: this.voucherType,
      status: decision?.state,
      refuseReason: decision?.state === 2 ? decision.refuseReason : '',
    })
  }
  /** The text on the screen while it waits for the response. */
  protected readonly progressTexts: Readonly<Record<Action, string>> = { NOAUDIT: '保存中...', AUDIT: '保存中...' }

  /** Whether the response to a save names the document or a server task. If not, nobody knows whether anything was saved. */
  protected confirmsSave({ content }: SaveReply, action: Action): boolean {
    return action === 'AUDIT' || Boolean(content?.voucher?.id || content?.asyncTaskId)
  }

  /** Sends a save, an approval or a rejection, and handles the response. Returns whether it succeeded. */
  protected async sendForm(action: Action, body: VoucherSaveBody, decision?: AuditDecision): Promise<boolean> {
    // a rejection is sent even if the document has changed, so that the typed reason isn't lost
    if (decision?.state !== 2 && !(await this.recheckForChanges())) return false
    const reply = await this.sendChange(this.progressTexts[action], () => this.post(action, body, decision))
    if (this.left) return false
    if (action === 'AUDIT' && decision?.state !== 2 && !isFailure(reply)) this.hasUnconfirmedApproval = true
    const done = isSuccess(reply)
    // a successful save counts as a check for changes, because the user knows what they have saved
    if (done) this.lastCheckedAt = Date.now()
    if (reply && done && this.confirmsSave(reply, action)) {
      const { voucher, asyncTaskId } = reply.content ?? {}
      this.setIdAndNumber(voucher)
      // until the server task has ended, it isn't known whether the new document is created
      this.unconfirmed = Boolean(asyncTaskId) && !this.selectId
      return asyncTaskId ? this.followTask(asyncTaskId, action) : this.handleSuccess(reply, action)
    }
    if (isFailure(reply)) await this.showServerError(reply)
    else if (action === 'AUDIT') {
      const { checksums } = this.serverCopy
      await this.reloadAndShowState()
      // keep the older version for comparison, so that a colleague's changes are reported before the next approval
      if (checksums && !this.isLockedState(this.form)) this.serverCopy.checksums = checksums
    } else if (!this.selectId) toastFailure(this.unknownOutcomeMessage, 3000)
    else showFailure(reply, '保存没有收到结果', 3000)
    return false
  }

  /** Runs after the server has rejected a save or an approval. The reason may be a colleague's change, so check for one. */
  protected async handleRejectedRequest(): Promise<void> {
    if (this.selectId) await (this.unsaved ? this.fetchCurrentVersion() : this.checkForChanges())
  }
  /** Shows why the server has rejected a request. This message comes last, so that no other one replaces it. */
  private async showServerError(reply: ResponseEnvelope | undefined): Promise<void> {
    await this.handleRejectedRequest()
    showFailure(reply, '保存失败', 3000)
  }

  /** Handles a successful save or approval. Returns true if the server then has the same version as the screen. */
  protected async handleSuccess({ content }: SaveReply, action: Action): Promise<boolean> {
    const exceptions = this.exceptions.findInResponse(content?.exceptionDetails)
    const isFlawed = exceptions !== undefined && this.changedProductsPolicy !== 'tell'
    this.updateState(isFlawed ? 'flawed' : 'saved')
    if (isFlawed) void this.serverCopy.refresh()
    if (exceptions) void this.exceptions.show(exceptions)
    if (isFlawed) return false
    const loaded = await this.init('saved')
    if (loaded) this.showSuccess(action)
    return loaded
  }

  private showSuccess(action: Action): void {
    toastSuccess(action === 'AUDIT' ? this.stateMessage : '保存成功')
  }

  /** Takes over the id and number from the first response, so that saving again after an error doesn't create a second document. */
  protected setIdAndNumber(voucher: Pick<VoucherHeader, 'id' | 'no'> | undefined): void {
    if (!voucher?.id) return
    this.unconfirmed = false
    this.selectId = String(voucher.id)
    this.form.id = this.selectId
    this.lacksHandler = !this.form.purchaseId
    if (voucher.no) this.form.no = voucher.no
  }

  /** The reason for the last rejection. The recall shows it, because the audit log of a rejected document doesn't open. */
  private get rejectionReason(): string | undefined {
    const time = ({ updateAt }: AuditLogEntry) => String(updateAt ?? '')
    const refused = this.auditLogs.filter(({ auditResult }) => Number(auditResult) !== 1)
    return refused.sort((one, other) => time(one).localeCompare(time(other))).pop()?.refuseReason
  }

  /** Recalls a rejected document so that it can be edited again. */
  async callbackOrder(): Promise<void> {
    const reason = this.rejectionReason ? `驳回原因：${this.rejectionReason}\n` : ''
    if (!(await ask(`${reason}是否确认召回该单据?`))) return
    const reply = await sendWithMask('召回中...', () =>
      $http.post(`voucher/vouchers/${this.selectId}/callback`, { voucherType: this.voucherType }),
    )
    if (this.left) return
    if (isFailure(reply)) {
      // a colleague may have recalled the document first
      await this.init()
      showFailure(reply, '召回失败')
      return
    }
    const { show } = this
    this.show = false
    await this.reloadAndShowState('recalled')
    // if the response was lost, the state of the reloaded document tells whether it was recalled
    if (this.form.state !== 'REJECT') return
    this.show = show
    this.updateState('saved')
  }

  /** Reloads the document and shows its state in a message. */
  private async reloadAndShowState(event?: EditorEvent): Promise<void> {
    const { length } = this.auditLogs
    if (!(await this.init(event))) return
    // the state is "in review" before and after a decision: it was lost if it is still this user's turn and the log hasn't grown
    const isLost = this.form.state === 'REVIEW' && this.isUsersTurn && this.auditLogs.length === length
    if (isLost) toastFailure('请求失败')
    else toast(this.stateMessage)
  }

  /** Whether it is this user's turn to approve or reject the document. */
  get isUsersTurn(): boolean {
    return this.isMultiAudit && this.isNextAudit && !this.isClosed(this.form) && this.form.state !== 'REJECT'
  }

  /**
   * Opens the audit log, in which the user can approve or reject the document if it is their turn. `mayPass` runs after they have
   * chosen to approve, and can still stop the approval.
   */
  async showAuditLog(body: VoucherSaveBody, mayPass = async () => true): Promise<void> {
    const decision = await open(AuditLogs, { auditLogs: this.auditLogs, hasAudit: this.isNextAudit })
    if (!decision || (decision.state !== 2 && !(await mayPass()))) return
    await this.sendForm('AUDIT', body, decision)
  }

  // ---- tasks of the server ----

  /** Waits for a server task and handles its result. `own` is false if this user only watches the task of a colleague. */
  private async followTask(taskId: string, action: Action, own = true): Promise<boolean> {
    // after a server task, `taskDone` runs instead of `auditConfirm`
    this.hasUnconfirmedApproval = false
    const progress = await this.waitForTask(taskId)
    return !this.left && this.auditClose(progress, action, own)
  }

  /** Handles the end of a server task. Returns whether the task has saved or approved the document. */
  protected async auditClose(progress: TaskProgress | undefined, action: Action, own = true): Promise<boolean> {
    if (progress?.isClose) {
      if (progress.code === 2) this.unsaved = false
      back()
      return false
    }
    const order = flattenEnums(progress?.order ?? {})
    this.setIdAndNumber(order)
    if (progress?.code === 2 && this.selectId) {
      // fields that the task's result leaves out keep their values
      const told = Object.entries(order).filter(([, value]) => value != null)
      this.setHeader({ ...this.form, ...Object.fromEntries(told) })
      this.updateState('passedOn')
      if (this.isClosed(this.form)) this.tableData = progress.details ?? this.tableData
      // only a load of the whole document tells who approves next
      else if (!(await this.init('passedOn'))) return false
      // most tasks have a message of their own, which has been shown already
      if (own && !progress.msg) this.showSuccess(action)
      if (own) this.taskDone(action)
      return true
    }
    // a save with an unknown result may have failed, so the changes stay unsaved and the user can save again
    if (progress?.code === -1 || (action === 'NOAUDIT' && this.selectId)) {
      this.unconfirmed = false
      this.updateState(action === 'AUDIT' ? 'auditFailed' : 'saveFailed')
      if (own && progress?.code === -1) await this.showServerError({ message: progress.msg })
      return false
    }
    if (this.selectId) await this.init('passedOn')
    else this.unconfirmed = true
    return false
  }
}
