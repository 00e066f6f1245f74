import { $http, isDone, type ResponseEnvelope, reading, sending, tellUndone } from '@/common/http'
import { ask, open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { SelectCustomer } from '@/select-model'
import type { StateButton } from './task'

/** What kind of work a task asks for, and where the server hears how it goes on. */
export interface Work {
  /** "分拣": the work's name in every text about it. */
  word: string
  /** "voucher/pickVouchers" */
  address: string
  /** What a task is sent to when the work begins, and when it is done. */
  steps: readonly [start: string, finish: string]
  /** The state in which the goods have gone on: the work can't be taken up again. */
  closed: string
  /** The state that stands out. */
  marked: 'NO' | 'PICKING'
}

/** The document that the work is about, as its screen holds it. */
interface Worked {
  readonly selectId: string
  /** Opened to view only. */
  readonly show: boolean
  /** The user has gone back. */
  readonly left: boolean
  form: { state?: string; handleState?: string; handleStateText?: string }
  /** Loads it, to learn how it stands. */
  init(): Promise<unknown>
  /** What must be done before the work can be called done: lines that no save has taken yet, or that others have changed. */
  mayFinish?(): Promise<boolean>
  /** The work has begun, or is done. */
  stepped?(): void
}

/** Somebody else may have taken a step, or its answer was lost: only the server knows how things stand. */
export async function readAgain(page: Pick<Worked, 'init'>, reply: ResponseEnvelope | undefined): Promise<void> {
  tellUndone(reply, '操作失败', 3000)
  await page.init()
}

/** How far the work on a task has come: "NO", "PICKING", "FINISH". Who only views the task moves nothing. */
export class Handling implements StateButton {
  readonly offers = true
  /** A step is being taken. */
  moving = false

  constructor(
    private readonly task: Worked,
    private readonly work: Work,
  ) {}

  get state(): string {
    return this.task.form.handleState ?? ''
  }
  /** Whether the user is at work on it. */
  get open(): boolean {
    return !this.task.show && this.state === 'PICKING'
  }

  private textOf(state: string): string {
    const { word } = this.work
    return { NO: `未${word}`, PICKING: `正在${word}`, FINISH: `${word}完成` }[state] ?? ''
  }
  /** What the state's button says; there is none once the goods have gone on. */
  get label(): string {
    return this.state === this.work.closed ? '' : this.textOf(this.state)
  }
  get marked(): boolean {
    return this.state === this.work.marked
  }
  get mayMove(): boolean {
    const { show, form } = this.task
    return !show && this.state !== this.work.closed && form.state !== 'NOAUDIT'
  }

  private post(step: string) {
    return $http.post(`${this.work.address}/${encodeURIComponent(this.task.selectId)}/${step}`)
  }
  private moved(state: string): void {
    Object.assign(this.task.form, { handleState: state, handleStateText: this.textOf(state) })
    this.task.stepped?.()
  }

  /**
   * Begins the work on a task that was opened for it and that nobody has begun. Until the server has heard of it no goods can be
   * entered: the user sees that he waits. Who gives that up can read them, and work as soon as the answer has come.
   */
  async begin(): Promise<void> {
    if (this.state !== 'NO' || this.task.show || this.moving) return
    this.moving = true
    try {
      const reply = await reading('加载中', async () => {
        const answer = await this.post(this.work.steps[0])
        if (isDone(answer) && this.state === 'NO') this.moved('PICKING')
        return answer
      })
      // without a link the goods stay to be read
      if (reply && !isDone(reply) && !this.task.left) await readAgain(this.task, reply)
    } finally {
      this.moving = false
    }
  }

  /** Lets the user say how far the work is. */
  async choose(): Promise<void> {
    if (!this.mayMove) return
    await open(SelectCustomer, {
      title: `${this.work.word}状态`,
      valueList: ['PICKING', 'FINISH'].map(key => ({ key, text: this.textOf(key) })),
      chosen: this.label,
      accept: ({ key }) => this.moveTo(key as 'PICKING' | 'FINISH'),
    })
  }

  /** True when there is nothing more to choose: the server has taken the step, or the goods must be seen to first. */
  async moveTo(state: 'PICKING' | 'FINISH'): Promise<boolean> {
    if (this.moving || state === this.state || !this.mayMove) return false
    this.moving = true
    try {
      const { word, steps } = this.work
      const finishes = state === 'FINISH'
      if (!(await ask(finishes ? `是否确认${word}成功?` : `是否确认开始${word}?`))) return false
      if (finishes && !((await this.task.mayFinish?.()) ?? true)) return true
      const reply = await sending('加载中...', () => this.post(steps[finishes ? 1 : 0]))
      if (isDone(reply)) {
        this.moved(state)
        toastSuccess(this.label)
      } else await readAgain(this.task, reply)
      return this.state === state
    } finally {
      this.moving = false
    }
  }
}
