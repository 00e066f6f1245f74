import { DateHelper } from '@/common/date-helper'
import {
  getContent,
  isFailure,
  loadWithSpinner,
  type ResponseEnvelope,
  sendWithSpinner,
  showFailure,
} from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import type { TaskProgress } from '@/common/voucher'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { ServerTask } from './server-task'

export const LEAVE_QUESTION = '是否确认返回?若没有保存则数据会被清空'

export const tellDraftIsReadOnly = (reason: string) => ask(`${reason}，未保存的内容仅供查看`, { noCancel: true })
/**
 * Warns the user, and asks whether to continue with their unsaved changes. `reason` says what has happened: for example, a colleague has
 * changed the document, or has already created a delivery.
 */
export const askToContinueWithUnsavedChanges = (reason: string) =>
  ask(`${reason}，是否以未保存的内容继续?`, { isDestructive: true })

/**
 * Base class of the editors for documents and records, which are loaded and saved as a whole. It holds the state of the last load and
 * of the last save, and whether there are unsaved changes.
 */
export abstract class BaseEditor extends ReactiveObject {
  abstract form: object
  /** Id of the document or record on the server; empty for a new one until it has been saved. */
  selectId: string
  /** The old name of `isViewingOnly`. */
  show: boolean
  /** Whether the document or record can only be viewed here. */
  get isViewingOnly(): boolean {
    return this.show
  }
  set isViewingOnly(isViewingOnly: boolean) {
    this.show = isViewingOnly
  }
  /** State of the last load. Nothing can be changed or saved until the load is done. */
  loading: 'running' | 'done' | 'failed' = 'running'
  /** Whether the last load failed because the server rejected it, so that there is nothing to edit. False if the connection was lost. */
  isLoadRejected = false
  hasUnsavedChanges = false
  /** Whether the outcome of the first save is unknown. The document or record may already exist on the server. */
  isCreationUnconfirmed = false
  /** When the last save or approval was sent, as "YYYY-MM-DD HH:mm". */
  sentAt = ''
  /**
   * Whether the first save of the document or record was sent from this editor. The draft remembers this: the user may continue such a
   * draft even without the permission to edit.
   */
  wasCreatedInEditor = false
  submitLoading = false
  /** The field that the screen should scroll to and highlight next. */
  fieldToHighlight = ''
  /** The background task that the server is running for this document or record. Until it ends, nothing can be changed or sent. */
  serverTask: ServerTask | undefined
  /** Whether the screen has been closed. Requests may still be running. */
  isScreenClosed = false
  /**
   * The address at which the list reopens the draft. Only set if the screen's path isn't enough, because the editor needs a query such as
   * "?confirm=true".
   */
  readonly draftAddress: string | undefined
  /** Whether a draft will replace the initial content of the editor. */
  hasDraftToRestore: boolean
  /** If the user opened this editor from a source document, such as a store request, the id of that document. */
  readonly initialSourceDocumentId: string | undefined

  constructor({ query, onLeave }: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = query.id ?? ''
    this.show = Boolean(query.show)
    this.hasDraftToRestore = Boolean(query.draft)
    onLeave.add(() => {
      this.isScreenClosed = true
    })
  }

  /**
   * Ids of all source documents of the new document. If the user opens the editor from one of them again, the draft of the new document is
   * restored.
   */
  get sourceDocumentIds(): readonly string[] {
    return this.initialSourceDocumentId ? [this.initialSourceDocumentId] : []
  }

  get readonly(): boolean {
    return this.isViewingOnly || this.loading !== 'done' || this.serverTask !== undefined
  }

  /**
   * Loads the document or record. The caller sets `loading` to "done" when it has filled the form. If the load fails or the response is
   * incomplete, the user sees a message, and the result is undefined.
   */
  protected async loadContent<T>(
    request: () => Promise<ResponseEnvelope<T>>,
    isComplete: (content: T) => boolean,
  ): Promise<T | undefined> {
    this.loading = 'running'
    const reply = await loadWithSpinner('加载中', request)
    if (this.isScreenClosed) return undefined

    const content = getContent(reply)
    if (content && isComplete(content)) return content

    // rejected by the server, as opposed to a lost connection
    this.isLoadRejected = isFailure(reply)
    this.loading = 'failed'
    showFailure(reply, '加载失败')
    return undefined
  }

  // ---- saving ----

  /**
   * When the app last checked whether colleagues have changed the server's version. The value comes from `Date.now()`, because
   * `performance.now()` stops while the phone sleeps.
   */
  protected lastCheckedAt = Number.NaN
  /** Whether the last check for colleagues' changes is too old to rely on, for example because a dialog was open for minutes. */
  protected isChangeCheckOutdated(): boolean {
    // The difference is negative if the phone's clock was set back in the meantime.
    return Math.abs(Date.now() - this.lastCheckedAt) > 2000
  }

  /**
   * Runs a save or an approval and returns its result, unless another one is being sent or the load isn't done. If the server still
   * processes an earlier one in the background, shows its progress instead.
   */
  protected async submitIfReady<Result>(send: () => Promise<Result>): Promise<Result | undefined> {
    if (this.serverTask) {
      this.serverTask.showProgressDialog()
      return undefined
    }
    if (this.submitLoading || this.loading !== 'done') return undefined

    this.submitLoading = true
    try {
      return await send()
    } finally {
      this.submitLoading = false
    }
  }

  /** Message for a first save whose outcome is unknown. */
  protected readonly unknownOutcomeMessage: string = '未收到保存结果，可能已保存成功'
  /**
   * Returns whether to go on with a save. If an earlier save may have succeeded, the user decides, because another save could create a
   * duplicate.
   */
  protected async askAboutPossibleDuplicate(): Promise<boolean> {
    if (!this.isCreationUnconfirmed) return true
    return ask(`上次${this.unknownOutcomeMessage}。是否再次保存?`, { isDestructive: true })
  }

  /**
   * Sends a save or an approval. If the server rejects it, the editor's previous state is restored. The caller decides whether the response
   * proves the first save, and then resets `isCreationUnconfirmed`.
   */
  protected async sendChange<T>(
    spinnerText: string,
    request: () => Promise<ResponseEnvelope<T>>,
  ): Promise<ResponseEnvelope<T> | undefined> {
    const { isCreationUnconfirmed, wasCreatedInEditor, sentAt } = this
    const previousState: Partial<BaseEditor> = { isCreationUnconfirmed, wasCreatedInEditor, sentAt }

    // set this before sending: if the app is closed before the response arrives, the draft must say that the record may already exist
    const isFirstSave = this.selectId === ''
    this.isCreationUnconfirmed = isFirstSave
    if (isFirstSave) this.wasCreatedInEditor = true
    this.sentAt = new DateHelper().format('YYYY-MM-DD HH:mm')

    const reply = await sendWithSpinner(spinnerText, request)
    if (isFailure(reply)) Object.assign(this, previousState)
    return reply
  }

  /** Id of the last task that has ended. The next load may still report it as running. */
  protected lastEndedTaskId = ''
  /** Waits for a server task. Returns undefined if its outcome can't be determined. Until the task ends, the editor is read-only. */
  protected async waitForServerTask(taskId: string): Promise<TaskProgress | undefined> {
    this.serverTask = new ServerTask(taskId)
    const progress = await this.serverTask.waitForOutcome(() => !this.isScreenClosed)
    this.serverTask = undefined
    this.lastEndedTaskId = taskId
    return progress
  }

  // ---- leaving ----

  protected getLeaveQuestion(): string | undefined {
    return this.hasUnsavedChanges ? LEAVE_QUESTION : undefined
  }

  /** Returns whether the editor can close. If necessary, first asks the user, and discards their unsaved changes if they agree. */
  protected async askToDiscardChanges(): Promise<boolean> {
    const canHaveChanges = this.loading === 'done' && !this.isViewingOnly
    if (!canHaveChanges) return true
    // the draft stays while the outcome of a save is unknown, so nothing gets lost
    if (this.isCreationUnconfirmed || this.serverTask) return true

    const question = this.getLeaveQuestion()
    if (!question) return true
    // editors of documents ask even if there are no unsaved changes
    const isConfirmed = await ask(question, { isDestructive: this.hasUnsavedChanges })
    // without unsaved changes, the draft is deleted when the screen closes
    if (isConfirmed) this.hasUnsavedChanges = false
    return isConfirmed
  }
}
