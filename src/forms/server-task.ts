import { $http } from '@/common/http'
import { pollTask } from '@/common/poll-task'
import { ReactiveObject } from '@/common/reactive-object'
import { TASK_RUNNING, TASK_SUCCEEDED, type TaskProgress } from '@/common/voucher'
import { openDialogWithHandle } from '@/platform/dialogs'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import AuditOrder from './AuditOrder.vue'

/** A background task of the server, such as a long save. Its dialog covers the screen; closing the dialog doesn't stop the task. */
export class ServerTask extends ReactiveObject {
  /** How many seconds the task has been running. The dialog shows it. */
  time = 1
  private dialog: { close(): void } | undefined

  constructor(readonly id: string) {
    super()
    this.showProgressDialog()
  }

  showProgressDialog(): void {
    if (this.dialog) return
    const { answer, close } = openDialogWithHandle(AuditOrder, { progress: this })
    this.dialog = { close }
    void answer.then(() => {
      this.dialog = undefined
    })
  }

  /** Returns the outcome of the task when it has ended, and shows the server's message. Undefined if the outcome stays unknown. */
  async waitForOutcome(shouldContinue: () => boolean): Promise<TaskProgress | undefined> {
    const progress = await pollTask<TaskProgress>({
      onSecond: () => this.time++,
      shouldContinue,
      requestProgress: () => $http.get<TaskProgress>('system/redisTask/fetchTaskProcess', { taskId: this.id }),
      hasEnded: ({ code }) => code !== TASK_RUNNING,
    })
    if (!shouldContinue()) return undefined

    this.dialog?.close()
    if (progress?.msg) {
      const showMessage = progress.code === TASK_SUCCEEDED ? toastSuccess : toastFailure
      showMessage(progress.msg)
    }
    return progress
  }
}
