import { $http, catchNoResponseError, getContent, treatContentAsSuccess } from '@/common/http'
import { type Numeric, toNumber } from '@/common/number-format'
import { pollTask } from '@/common/poll-task'
import { ReactiveObject } from '@/common/reactive-object'
import { toastFailure, toastSuccess } from '@/platform/overlay'

/**
 * The progress of sending prices to a store's electronic shelf labels. `status` is 0 while sending, 1 when done, 2 if sending has failed.
 */
interface LabelProgress {
  merchantName?: string
  status?: number
  name?: { key: string; text: string }
  goodsCount?: Numeric
}

/** The progress of sending prices to one of a store's scales. `status` has the same values as for shelf labels. */
interface ScaleProgress {
  merchantName?: string
  groupName?: string
  status?: number
  name?: string
  ip?: string
  goodsCount?: Numeric
}

/** How many products, stores and devices a document's new prices affect. Loaded before anything is sent. */
export interface SyncInfo {
  elecTagCount?: Numeric
  elecScaleCount?: Numeric
  scaleGroupCount?: Numeric
  syncPosCount?: Numeric
  merchantCount?: Numeric
  hasElecTag?: boolean
  hasElecScale?: boolean
  elecConfigList?: LabelProgress[]
  scaleList?: ScaleProgress[]
}

interface SyncProgress {
  /** Below 0: failed. 0 or missing: done. Above 0: still running, unless `step` is 4, which also means done. */
  code?: number
  step?: number
  /** The overall state of the shelf labels. */
  dzjqState?: DeviceState
  /** The overall state of the scales. */
  dzcState?: DeviceState
  deviceCount?: number
  clients?: { clientNo?: string; clientIp?: string; hostName?: string }[]
  eleResult?: LabelProgress[]
  dzcResult?: ScaleProgress[]
}

/** The overall state of all shelf labels or all scales. */
export const SENDING = 1
export const SENT = 2
export const FAILED = -1
export type DeviceState = typeof SENDING | typeof SENT | typeof FAILED
type DeviceKind = 'labels' | 'scales'

/** The `status` of a store's shelf labels or of a scale to which the prices couldn't be sent. */
const DEVICE_FAILED = 2
/** The `step` of a sync that is done. */
const FINISHED = 4

/** Tells the user how to send the prices after a failure: with the button “同步” in the list of documents. */
export const SYNC_AGAIN_HINT = '请在单据列表中点击“同步”下发'

/** Starts a server task that sends a document's new prices to the stores' tills, shelf labels and scales, and polls its progress. */
export class SyncTask extends ReactiveObject {
  readonly selectedKinds: Record<DeviceKind, boolean>
  isRunning = false
  hasFailed = false
  /** The number of progress reports that the server has sent. */
  progressCount = 0
  labelState: DeviceState = SENDING
  scaleState: DeviceState = SENDING
  tillCount = 0
  updatedTills: NonNullable<SyncProgress['clients']> = []
  labels: LabelProgress[]
  scales: ScaleProgress[]

  constructor(
    private readonly voucherId: string,
    readonly info: SyncInfo,
  ) {
    super()
    this.labels = info.elecConfigList ?? []
    this.scales = info.scaleList ?? []
    this.selectedKinds = {
      labels: info.hasElecTag === true && this.hasDevices('labels'),
      scales: info.hasElecScale === true && this.hasDevices('scales'),
    }
  }

  hasDevices(kind: DeviceKind): boolean {
    return toNumber(kind === 'labels' ? this.info.elecTagCount : this.info.elecScaleCount) !== 0
  }

  toggleSelectedKind(kind: DeviceKind): void {
    if (this.hasDevices(kind)) this.selectedKinds[kind] = !this.selectedKinds[kind]
  }

  /** Sends the prices to the stores' devices, waits until the server has finished, and tells the user the outcome. */
  async sendPrices(): Promise<void> {
    this.isRunning = true
    const reply = await this.startPriceSync()
    // `stopPolling` was called, because the user has closed the dialog
    if (!this.isRunning) return

    const taskId = getContent(reply)
    const lastProgress = taskId ? await this.pollProgress(taskId) : undefined
    if (!this.isRunning) return

    this.isRunning = false
    if (this.hasSucceeded(lastProgress)) {
      toastSuccess('同步完成')
      return
    }

    this.showDevicesAsFailed(lastProgress)
    // without an id, the task hasn't started, and the server may have said why
    const serverMessage = taskId ? undefined : reply?.message
    toastFailure(serverMessage || '同步失败')
  }
  /** Starts the server's task. The response contains the task's id. */
  private startPriceSync() {
    return catchNoResponseError(
      $http.postJSON<string>('voucher/goodsAdjustPriceVouchers/syncPosScale', {
        voucherId: this.voucherId,
        hasElecScale: this.selectedKinds.scales,
        hasElecTag: this.selectedKinds.labels,
      }),
    )
  }
  /** Shows the failure. If the server hasn't reported which devices have failed, all count as failed. */
  private showDevicesAsFailed(lastProgress: SyncProgress | undefined): void {
    this.hasFailed = true
    if (lastProgress) return
    this.labelState = FAILED
    this.scaleState = FAILED
  }

  /** Whether the task has succeeded, and the prices have reached all devices of the selected kinds. */
  private hasSucceeded(lastProgress: SyncProgress | undefined): boolean {
    if (!lastProgress) return false
    const { code = 0 } = lastProgress
    const hasTaskFailed = code < 0
    if (hasTaskFailed) return false

    const { selectedKinds } = this
    const haveLabelsFailed = selectedKinds.labels && this.hasFailedDevice(this.labelState, this.labels)
    const haveScalesFailed = selectedKinds.scales && this.hasFailedDevice(this.scaleState, this.scales)
    return !haveLabelsFailed && !haveScalesFailed
  }

  /** Polls and shows the progress until the server's task ends, and returns the last progress. Undefined if polling has stopped before. */
  private pollProgress(taskId: string): Promise<SyncProgress | undefined> {
    const path = 'voucher/goodsAdjustPriceVouchers/fetchOrderProcess'
    return pollTask<SyncProgress>({
      shouldContinue: () => this.isRunning,
      requestProgress: () => treatContentAsSuccess($http.get<SyncProgress>(path, { taskId })),
      onProgress: progress => this.showProgress(progress),
      hasEnded: hasTaskEnded,
    })
  }

  /** Whether sending has failed for any of these devices, which then still show old prices. */
  private hasFailedDevice(state: DeviceState, devices: readonly { status?: number }[]): boolean {
    if (toNumber(state) === FAILED) return true
    // before the first progress report, the status comes from an earlier sync
    return this.progressCount > 0 && devices.some(({ status }) => toNumber(status) === DEVICE_FAILED)
  }

  /** Stops polling. The server continues to send the prices. */
  stopPolling(): void {
    this.isRunning = false
  }

  /** Shows the progress that the server has reported: the state of the shelf labels (`dzjqState`), scales (`dzcState`) and tills. */
  private showProgress(progress: SyncProgress): void {
    // with code 0, the server only reports that the task is done, so the previous progress stays on the screen
    if (toNumber(progress.code) === 0) return

    // shown in the dialog's title
    this.progressCount++
    this.labelState = progress.dzjqState ?? this.labelState
    this.scaleState = progress.dzcState ?? this.scaleState
    this.tillCount = progress.deviceCount ?? 0
    this.updatedTills = progress.clients ?? []
    this.labels = progress.eleResult ?? []
    this.scales = progress.dzcResult ?? []
  }
}

/** Whether the server's task is done or has failed. See `SyncProgress` for the codes. */
function hasTaskEnded({ code, step }: SyncProgress): boolean {
  const isRunning = toNumber(code) > 0 && toNumber(step) !== FINISHED
  return !isRunning
}
