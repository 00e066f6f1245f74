import {
  $http,
  isSuccess,
  loadWithSpinner,
  type ResponseEnvelope,
  sendWithSpinner,
  showWhyChangeFailed,
} from '@/common/http'
import { ask } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { chooseOption } from '@/select-model'
import type { StateButton } from './task'

/** The states of the work on a task. It can also have the `closedState` of its `WorkType`. */
const NOT_STARTED = 'NO'
const IN_PROGRESS = 'PICKING'
const FINISHED = 'FINISH'
type ChosenState = typeof IN_PROGRESS | typeof FINISHED

/** A kind of work, such as sorting, and the requests that report its progress to the server. */
export interface WorkType {
  /** The name of the work in messages and labels, such as "分拣" (sorting). */
  workName: string
  /** The first part of the requests' paths, such as "voucher/pickVouchers". The task's id follows. */
  requestPath: string
  /** The last parts of the two request paths: one reports the start of the work, the other its end. */
  requestNames: { readonly start: string; readonly finish: string }
  /** The state after the products have entered or left the warehouse. From then on, the user can't change the state any more. */
  closedState: string
  /** The state in which the state button is highlighted. */
  highlightedState: typeof NOT_STARTED | typeof IN_PROGRESS
}

/** What `WorkState` needs from the task's screen. */
interface TaskPage {
  readonly selectId: string
  /** Whether the task was opened read-only. */
  readonly show: boolean
  readonly isScreenClosed: boolean
  form: { state?: string; handleState?: string; handleStateText?: string }
  /** Loads the task, with the current state of the work. */
  init(): Promise<unknown>
  /**
   * Runs before the work is reported as finished. Checks whether another user has changed the task, and saves changed lines. Returns
   * false if the work can't be reported as finished yet.
   */
  prepareToFinish?(): Promise<boolean>
  /** Called after the state of the work has changed: it was started, finished, or resumed. */
  onStateChanged?(): void
}

/** Shows an error message, and reloads the task: another user may have been faster, or only the server's response was lost. */
export async function showErrorAndReload(
  page: Pick<TaskPage, 'init'>,
  reply: ResponseEnvelope | undefined,
): Promise<void> {
  showWhyChangeFailed(reply, '操作失败', 3000)
  await page.init()
}

/**
 * The state of the work on a task, and the button that shows and changes it. Users who only view the task can't change the state.
 */
export class WorkState implements StateButton {
  readonly hasChoices = true
  /** Whether the state is being changed. This includes the question to the user and the wait for the server's response. */
  isChanging = false

  constructor(
    private readonly task: TaskPage,
    private readonly work: WorkType,
  ) {}

  get taskState(): string {
    return this.task.form.handleState ?? ''
  }
  private get isReadOnly(): boolean {
    return this.task.show
  }
  get isNotStarted(): boolean {
    return this.taskState === NOT_STARTED
  }
  get canWorkOnTask(): boolean {
    return !this.isReadOnly && this.taskState === IN_PROGRESS
  }

  private getStateText(state: string): string {
    const { workName } = this.work
    const texts: Record<string, string> = {
      [NOT_STARTED]: `未${workName}`,
      [IN_PROGRESS]: `正在${workName}`,
      [FINISHED]: `${workName}完成`,
    }
    return texts[state] ?? ''
  }
  /** The label of the button. Empty after the goods have entered or left the warehouse, which hides the button. */
  get label(): string {
    return this.taskState === this.work.closedState ? '' : this.getStateText(this.taskState)
  }
  get isHighlighted(): boolean {
    return this.taskState === this.work.highlightedState
  }
  /** Shows the state of the work that the server has returned in the task's header. */
  updateFromHeader({ handleState, handleStateText }: TaskPage['form']): void {
    Object.assign(this.task.form, { handleState, handleStateText })
  }
  get canChangeTaskState(): boolean {
    const isClosed = this.taskState === this.work.closedState
    return !this.isReadOnly && !isClosed && this.task.form.state !== 'NOAUDIT'
  }

  private reportProgress(requestName: string) {
    return $http.post(`${this.work.requestPath}/${encodeURIComponent(this.task.selectId)}/${requestName}`)
  }
  private setTaskState(state: string): void {
    Object.assign(this.task.form, { handleState: state, handleStateText: this.getStateText(state) })
    this.task.onStateChanged?.()
  }

  /** Tells the server that the user starts the work, unless it was started before. The lines are read-only until the server responds. */
  async reportWorkStart(): Promise<void> {
    const canStart = this.isNotStarted && !this.isReadOnly && !this.isChanging
    if (!canStart) return

    this.isChanging = true
    try {
      const reply = await loadWithSpinner('加载中', () => this.sendWorkStartAndUpdateState())
      // without a reply, don't reload the task: if reloading failed, too, its error message would replace the lines
      const isRejected = reply !== undefined && !isSuccess(reply)
      if (isRejected && !this.task.isScreenClosed) await showErrorAndReload(this.task, reply)
    } finally {
      this.isChanging = false
    }
  }

  /** Sends the start of the work, and makes the lines editable after the response, even if the user has dismissed the loading message. */
  private async sendWorkStartAndUpdateState() {
    const response = await this.reportProgress(this.work.requestNames.start)
    if (isSuccess(response) && this.isNotStarted) this.setTaskState(IN_PROGRESS)
    return response
  }

  /** Lets the user choose whether the work is in progress or finished. */
  async chooseTaskState(): Promise<void> {
    if (!this.canChangeTaskState) return
    await chooseOption({
      title: `${this.work.workName}状态`,
      valueList: [IN_PROGRESS, FINISHED].map(key => ({ key, text: this.getStateText(key) })),
      chosen: this.getStateText(this.taskState),
      submitChoice: ({ key }) => this.changeTaskState(key as ChosenState),
    })
  }

  /** Changes the state of the work after asking the user. Returns whether the picker in which they chose it can close. */
  async changeTaskState(state: ChosenState): Promise<boolean> {
    const canChange = !this.isChanging && this.canChangeTaskState
    // nothing changes, so the picker stays open
    if (!canChange || state === this.taskState) return false

    this.isChanging = true
    try {
      return await this.confirmAndSendTaskState(state)
    } finally {
      this.isChanging = false
    }
  }
  /** Asks the user, and reports the new state to the server. Returns whether the picker can close. */
  private async confirmAndSendTaskState(state: ChosenState): Promise<boolean> {
    const isConfirmed = await this.askToChangeTaskState(state)
    if (!isConfirmed) return false

    if (state === FINISHED) {
      const canFinish = (await this.task.prepareToFinish?.()) ?? true
      // close the picker, because the user must look at the lines behind it first
      if (!canFinish) return true
    }

    await this.sendTaskState(state)
    // after a failure, the picker stays open, unless the reloaded task already has the new state
    return this.taskState === state
  }
  private askToChangeTaskState(state: ChosenState): Promise<boolean> {
    const { workName } = this.work
    return ask(state === FINISHED ? `是否确认${workName}成功?` : `是否确认开始${workName}?`)
  }
  /** Reports the new state to the server. If that fails, shows the error, and reloads the task. */
  private async sendTaskState(state: ChosenState): Promise<void> {
    const { start, finish } = this.work.requestNames
    const requestName = state === FINISHED ? finish : start
    const reply = await sendWithSpinner('加载中...', () => this.reportProgress(requestName))
    if (isSuccess(reply)) {
      this.setTaskState(state)
      toastSuccess(this.getStateText(state))
    } else {
      await showErrorAndReload(this.task, reply)
    }
  }
}
