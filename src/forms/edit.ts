import { ReactiveObject } from '@/common/behaviour'
import { DateHelper } from '@/common/date-helper'
import { getContent, isFailure, loadWithMask, type ResponseEnvelope, sendWithMask, showFailure } from '@/common/http'
import type { TaskProgress } from '@/common/voucher'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { ServerTask } from './server-task'

export const LEAVE_QUESTION = '是否确认返回?若没有保存则数据会被清空'

/** Tells the user why a draft can only be viewed. */
export const tellDraftIsReadOnly = (reason: string) => ask(`${reason}，未保存的内容仅供查看`, { noCancel: true })
/** Asks whether the user wants to continue with their changes, although these overwrite a colleague's work or repeat it. */
export const askToContinue = (reason: string) => ask(`${reason}，是否以未保存的内容继续?`, { danger: true })

/**
 * Base class of the editors for documents and records, which are loaded and saved as a whole. It holds the state of the last load and
 * of the last save, and whether there are unsaved changes.
 */
export abstract class BaseEditor extends ReactiveObject {
  abstract form: object
  /** Id of the document or record on the server; empty for a new one until it has been saved. */
  selectId: string
  /** Whether the editor was opened only for viewing. */
  show: boolean
  /** State of the last load. Nothing can be changed or saved until the load is done. */
  loading: 'running' | 'done' | 'failed' = 'running'
  /** Whether the server itself rejected the last load, so that there is nothing to edit. A lost connection doesn't count. */
  isLoadRejected = false
  /** Whether the user has changed something since the last successful save. */
  unsaved = false
  /** Whether the outcome of the first save is unknown. The document or record may already exist on the server. */
  unconfirmed = false
  /** When the last save was sent. */
  sentAt = ''
  /** Whether the user has created this document or record with this draft. They can then continue even without the right to edit. */
  made = false
  submitLoading = false
  /** The field to which the screen scrolls next. */
  pointed = ''
  /** The background task that the server is running for this document or record. Until it ends, nothing can be changed or sent. */
  task: ServerTask | undefined
  left = false
  /** The address at which the list reopens the draft, if the screen's path alone isn't enough. */
  readonly draftAddress: string | undefined
  /** Whether a draft will replace the initial content of the editor. */
  hasDraftToRestore: boolean
  /** Id of the request or application that a list has passed on, to be answered by a new document or record. */
  readonly initialSourceId: string | undefined

  constructor({ query, onLeave }: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = query.id ?? ''
    this.show = Boolean(query.show)
    this.hasDraftToRestore = Boolean(query.draft)
    onLeave.add(() => {
      this.left = true
    })
  }

  /** Ids of the requests or applications that the new document answers. Answering one of them again reopens this draft. */
  get sourceIds(): readonly string[] {
    return this.initialSourceId ? [this.initialSourceId] : []
  }

  get readonly(): boolean {
    return this.show || this.loading !== 'done' || this.task !== undefined
  }

  /** Loads the document or record. Returns undefined if that fails or the response is incomplete; the user has then been told. */
  protected async loadContent<T>(
    request: () => Promise<ResponseEnvelope<T>>,
    isComplete: (content: T) => boolean,
  ): Promise<T | undefined> {
    this.loading = 'running'
    const reply = await loadWithMask('加载中', request)
    if (this.left) return undefined
    const content = getContent(reply)
    if (content && isComplete(content)) return content
    this.isLoadRejected = isFailure(reply)
    this.loading = 'failed'
    showFailure(reply, '加载失败')
    return undefined
  }

  // ---- saving ----

  /**
   * When the server's version was last checked. The value comes from `Date.now()` because `performance.now()` stops while the phone
   * sleeps.
   */
  protected lastCheckedAt = Number.NaN
  /** Whether colleagues may have changed something since the last check, for example because a question was open for minutes. */
  protected isStale(): boolean {
    // The difference is negative if the phone's clock was set back since then.
    return Math.abs(Date.now() - this.lastCheckedAt) > 2000
  }

  /** Runs a save or an approval, unless another one is running or the load isn't done. If a server task is running, shows its dialog. */
  protected async submit(send: () => Promise<unknown>): Promise<void> {
    this.task?.show()
    if (this.submitLoading || this.task || this.loading !== 'done') return
    this.submitLoading = true
    try {
      await send()
    } finally {
      this.submitLoading = false
    }
  }

  /** Message for a first save whose outcome is unknown. */
  protected readonly unknownOutcomeMessage: string = '保存没有收到结果，可能已经生成'
  /** Whether to send the save. If an earlier save may have succeeded, the user decides, because another one could create a duplicate. */
  protected async maySaveAgain(): Promise<boolean> {
    return !this.unconfirmed || ask(`上次${this.unknownOutcomeMessage}。是否再次保存?`, { danger: true })
  }

  /** Sends a save or an approval. Only a rejection by the server itself means that the request wasn't carried out. */
  protected async sendChange<T>(
    text: string,
    request: () => Promise<ResponseEnvelope<T>>,
  ): Promise<ResponseEnvelope<T> | undefined> {
    const { unconfirmed, made, sentAt } = this
    // Set this before the response: the app may be closed while the server creates the document or record.
    this.unconfirmed = this.selectId === ''
    this.made ||= this.unconfirmed
    this.sentAt = new DateHelper().format('YYYY-MM-DD HH:mm')
    const reply = await sendWithMask(text, request)
    if (isFailure(reply)) Object.assign(this, { unconfirmed, made, sentAt })
    return reply
  }

  /** Id of the last task that has ended. The next load may still name it as running. */
  protected lastEndedTaskId = ''
  /** Waits for a server task and returns its outcome, or undefined if it can't be found out. The editor is read-only until then. */
  protected async waitForTask(taskId: string): Promise<TaskProgress | undefined> {
    this.task = new ServerTask(taskId)
    const progress = await this.task.waitForOutcome(() => !this.left)
    this.task = undefined
    this.lastEndedTaskId = taskId
    return progress
  }

  // ---- leaving ----

  /** The question to ask before the user leaves the screen, if any. */
  protected leaveQuestion(): string | undefined {
    return this.unsaved ? LEAVE_QUESTION : undefined
  }

  /** Whether to leave the screen. If the user confirms the question, their unsaved changes are discarded. */
  protected async mayLeave(): Promise<boolean> {
    // Nothing can get lost here, so don't ask. The draft stays if the outcome of a save is unknown, or if the user could only view it.
    if (this.loading !== 'done' || this.unconfirmed || this.task || this.show) return true
    const question = this.leaveQuestion()
    if (!question) return true
    // Documents ask this even after a save, when nothing gets lost. The confirm button is only red if there are unsaved changes.
    if (!(await ask(question, { danger: this.unsaved }))) return false
    this.unsaved = false
    return true
  }
}
