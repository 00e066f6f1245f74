import { Behaviour } from '@/common/behaviour'
import { DateHelper } from '@/common/date-helper'
import { contentOf, isRefused, type ResponseEnvelope, reading, sending, tellFailure } from '@/common/http'
import type { TaskProgress } from '@/common/voucher'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { ServerTask } from './server-task'

export const ASK_TO_LEAVE = '是否确认返回?若没有保存则数据会被清空'

/** Says why unsaved work can't be gone on with. */
export const tellKept = (fate: string) => ask(`${fate}，未保存的内容仅供查看`, { noCancel: true })
/** Says what speaks against going on with it, and asks whether the user does: it writes over others' work, or does it twice. */
export const askToGoOn = (why: string) => ask(`${why}，是否以未保存的内容继续?`, { danger: true })

/**
 * Whatever is loaded from the server, edited, and saved there as a whole: a document with its lines, a record of master
 * data. Here stands whether it has arrived, what no save has taken yet, and what is known of the last save.
 */
export abstract class Edit extends Behaviour {
  abstract form: object
  /** Its id on the server; empty until a new one has been saved. */
  selectId: string
  /** Opened to view only. */
  show: boolean
  /** Whether it has arrived; nothing can be changed or saved before it has. */
  loading: 'running' | 'done' | 'failed' = 'running'
  /** The last load failed by the server's own word: there is nothing to edit. */
  refused = false
  /** The user has entered something that no save has taken yet. */
  unsaved = false
  /** What became of a new one's first save is not known: the server may hold it already. */
  unconfirmed = false
  /** When that save went out. */
  sentAt = ''
  /** It was sent as a new one in this work, be it in an earlier visit: who may make new ones goes on with it. */
  made = false
  submitLoading = false
  /** The field that the user is led to. */
  pointed = ''
  /** A task of the server whose outcome is not known yet. Until it is, nothing is changed or sent again. */
  task: ServerTask | undefined
  left = false
  /** The address at which the list opens unsaved work again, where that isn't the screen's path alone. */
  readonly keptAt: string | undefined
  /** What was entered in an earlier visit is to take the place of what it begins with. */
  resumes: boolean
  /** What a list has handed over, to be answered by a new one. */
  readonly handed: string | undefined

  constructor({ query, onLeave }: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = query.id ?? ''
    this.show = Boolean(query.show)
    this.resumes = Boolean(query.draft)
    onLeave.add(() => {
      this.left = true
    })
  }

  /** The documents that a new one answers by now: unsaved work on it belongs to them. */
  get answers(): readonly string[] {
    return this.handed ? [this.handed] : []
  }

  get readonly(): boolean {
    return this.show || this.loading !== 'done' || this.task !== undefined
  }

  /** Waits for what is to be edited. Nothing comes when it hasn't arrived whole; the user has been told then. */
  protected async arrival<T>(
    request: () => Promise<ResponseEnvelope<T>>,
    isWhole: (content: T) => boolean,
  ): Promise<T | undefined> {
    this.loading = 'running'
    const reply = await reading('加载中', request)
    if (this.left) return undefined
    const content = contentOf(reply)
    if (content && isWhole(content)) return content
    this.refused = isRefused(reply)
    this.loading = 'failed'
    tellFailure(reply, '加载失败')
    return undefined
  }

  // ---- saving ----

  /** When it was last seen how things stand on the server, if ever. Unlike `performance.now()`, this clock goes on while the phone sleeps. */
  protected seenAt = Number.NaN
  /** Whether others may have gone on since then: a question may have stood open for minutes. */
  protected isStale(): boolean {
    // it may have been put back since then
    return Math.abs(Date.now() - this.seenAt) > 2000
  }

  /** Lets one thing at a time be sent, once everything has arrived. A running task shows its dialog again instead. */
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

  /** What is said of a first save whose outcome nobody knows. */
  protected readonly unanswered: string = '保存没有收到结果，可能已经生成'
  /** Whether a save may go, although an earlier one may have been carried out. */
  protected async mayGoAgain(): Promise<boolean> {
    return !this.unconfirmed || ask(`上次${this.unanswered}。是否再次保存?`, { danger: true })
  }

  /** Sends a save, or what follows it. Only a refusal of the server's own says that it wasn't carried out. */
  protected async sent<T>(
    text: string,
    request: () => Promise<ResponseEnvelope<T>>,
  ): Promise<ResponseEnvelope<T> | undefined> {
    const { unconfirmed, made, sentAt } = this
    // until the answer has come the server may hold a new one, whatever becomes of the app
    this.unconfirmed = this.selectId === ''
    this.made ||= this.unconfirmed
    this.sentAt = new DateHelper().format('YYYY-MM-DD HH:mm')
    const reply = await sending(text, request)
    if (isRefused(reply)) Object.assign(this, { unconfirmed, made, sentAt })
    return reply
  }

  /** The task of which the end was heard last: a load may still name it. */
  protected endedTask = ''
  /** Waits for the outcome of a task, which holds everything until then; nothing comes when none is to be had. */
  protected async outcome(taskId: string): Promise<TaskProgress | undefined> {
    this.task = new ServerTask(taskId)
    const progress = await this.task.outcome(() => !this.left)
    this.task = undefined
    this.endedTask = taskId
    return progress
  }

  // ---- leaving ----

  /** What is asked before the screen is left, if anything. */
  protected leaveQuestion(): string | undefined {
    return this.unsaved ? ASK_TO_LEAVE : undefined
  }

  /** Whether the screen may be left. Who agrees to the question drops what he has entered. */
  protected async mayLeave(): Promise<boolean> {
    // whoever is to look whether his save arrived finds what he entered again, as does he who may only read it by now
    if (this.loading !== 'done' || this.unconfirmed || this.task || this.show) return true
    const question = this.leaveQuestion()
    if (!question) return true
    // documents ask this after a save, too, when nothing is lost: only the other one is red
    if (!(await ask(question, { danger: this.unsaved }))) return false
    this.unsaved = false
    return true
  }
}
