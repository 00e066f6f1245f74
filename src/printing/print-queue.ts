import { bluetooth, ResponseTimeoutError } from '@/platform/bluetooth'
import { overlay, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { Uint8ArraysToUint8Array } from './print'
import { type BlueDevice, getChosenPrinter } from './printer-link'

/** The number of bytes that a printer accepts at a time. Jobs are sent in chunks of this size. */
const CHUNK_BYTES = 20
/** The pause that a printer needs before each chunk, in milliseconds. */
const PAUSE_MS = 100
/** How many times a chunk is sent before the printer counts as unreachable. */
const MAX_TRIES = 10

interface Job {
  device: BlueDevice
  bytes: Uint8Array<ArrayBuffer>
  /** The positions in `bytes` at which a label or receipt ends. */
  partEnds: readonly number[]
  /** The Chinese measure word for the labels or receipts in messages, such as "张". */
  measureWord: string
  sentBytes: number
  isStopped: boolean
  /** Called when the job is finished, or has been dropped. */
  onEnded: () => void
}

const jobs: Job[] = []
let isRunning = false
/** Ids of the printers whose last job was interrupted in the middle of a command. */
const interruptedPrinters = new Set<string>()

/** Prints labels or receipts, one per part, after the jobs in the queue. In messages, `measureWord` follows their number, as in "3张". */
export async function printAll(parts: readonly Uint8Array[], device: BlueDevice, measureWord = '张'): Promise<void> {
  const bytes = Uint8ArraysToUint8Array(parts)
  if (bytes.length === 0) return

  const partEnds = getPartEnds(parts)
  await new Promise<void>(onEnded => {
    jobs.push({ device, bytes, partEnds, measureWord, sentBytes: 0, isStopped: false, onEnded })
    void processPrintJobs()
  })
}

/** Returns the positions at which the parts end when they are joined. */
function getPartEnds(parts: readonly Uint8Array[]): number[] {
  const ends: number[] = []
  let end = 0
  for (const part of parts) {
    end += part.length
    ends.push(end)
  }
  return ends
}

/** Prints a single receipt or label. */
export const writeData = (bytes: Uint8Array, device: BlueDevice): void => void printAll([bytes], device)

/** Prints all jobs in the queue, unless this is already happening. */
async function processPrintJobs(): Promise<void> {
  if (isRunning) return
  isRunning = true
  // a phone that locks itself would stop printing in the middle of a label
  runtime.keepAwake(true)

  // a job stays in the queue while it is printed, so that `releasePrinter` doesn't disconnect its printer
  for (let job = jobs[0]; job; job = jobs[0]) {
    await printJob(job)
    jobs.shift()
    job.onEnded()

    // Without a chosen printer, the connection was lost. Don't disconnect then, because the app may be connecting again.
    const isConnectionLost = !getChosenPrinter()
    if (!isConnectionLost) void releasePrinter(job.device.deviceId)
  }

  isRunning = false
  runtime.keepAwake(false)
  overlay.backgroundWork = undefined
}

/** Sends a job to its printer, and tells the user how it ended. */
async function printJob(job: Job): Promise<void> {
  const isReachable = await bluetooth.getServices(job.device.deviceId).then(
    () => true,
    () => false,
  )
  if (!isReachable) {
    toastFailure('请连接蓝牙打印机后打印', 3000)
    return
  }

  // an earlier job may have been interrupted in the middle of a command
  await endInterruptedCommand(job)
  const isStillReachable = await sendUntilEndOrStop(job)
  if (!isStillReachable) handleInterruption(job)
  else if (job.isStopped) toast(`已停止打印，已打印${countCompletedParts(job)}${job.measureWord}`)
  else toastSuccess('打印完成')
}

/** Sends a job in chunks. A stopped job ends after the current label or receipt. Returns false if the printer can no longer be reached. */
async function sendUntilEndOrStop(job: Job): Promise<boolean> {
  while (job.sentBytes < job.bytes.length) {
    showProgress(job)
    if (job.isStopped && isBetweenParts(job)) return true

    const chunkEnd = getNextChunkEnd(job)
    const isSent = await sendNextChunk(job, chunkEnd)
    if (!isSent) return false
    job.sentBytes = chunkEnd
  }
  return true
}

/** If the printer's last job was interrupted, sends a line break, which ends the incomplete command of that job. */
async function endInterruptedCommand(job: Job): Promise<void> {
  const { deviceId } = job.device
  if (!interruptedPrinters.delete(deviceId)) return
  const lineBreak = Uint8Array.of(0x0d, 0x0a)
  const isSent = await sendNextChunk({ ...job, bytes: lineBreak, sentBytes: 0 }, lineBreak.length)
  if (!isSent) interruptedPrinters.add(deviceId)
}

function showProgress(job: Job): void {
  const more = jobs.length > 1 ? `，还有${jobs.length - 1}个任务` : ''
  const text = `正在打印 ${countCompletedParts(job)}/${job.partEnds.length}${more}`
  overlay.backgroundWork = { text, stop: () => (job.isStopped = true) }
}

const countCompletedParts = ({ partEnds, sentBytes }: Job) => partEnds.filter(end => end <= sentBytes).length
const isBetweenParts = ({ partEnds, sentBytes }: Job) => sentBytes === 0 || partEnds.includes(sentBytes)

/** Returns the position in `bytes` at which the next chunk ends. */
function getNextChunkEnd({ bytes, partEnds, sentBytes, isStopped }: Job): number {
  // when the user stops the job, the current label is still completed
  const currentPartEnd = partEnds.find(end => end > sentBytes) ?? bytes.length
  const lastByte = isStopped ? currentPartEnd : bytes.length
  return Math.min(sentBytes + CHUNK_BYTES, lastByte)
}

/** Sends the next chunk of a job, several times if necessary. Returns false if the printer hasn't confirmed it. */
async function sendNextChunk({ device, bytes, sentBytes }: Job, chunkEnd: number): Promise<boolean> {
  const { deviceId, serviceIds = '', characteristicId = '' } = device
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
    try {
      await bluetooth.write(deviceId, serviceIds, characteristicId, bytes.slice(sentBytes, chunkEnd))
      return true
    } catch (error) {
      // after a timeout, the chunk may have arrived: sending it again would print it twice
      const canTryAgain = !(error instanceof ResponseTimeoutError)
      if (canTryAgain) continue

      // disconnect, because a late response to this chunk would be taken for the response to the next one
      await bluetooth.disconnect(deviceId).catch(() => {})
      return false
    }
  }
  return false
}

/** Called when the printer can no longer be reached. Drops its other jobs, and tells the user what has been printed. */
function handleInterruption(job: Job): void {
  const { device, partEnds, measureWord } = job
  interruptedPrinters.add(device.deviceId)
  const droppedCount = dropOtherJobsForPrinter(device.deviceId)

  const printed = `已完整打印${countCompletedParts(job)}${measureWord}`
  const total = `共${partEnds.length}${measureWord}`
  const dropped = droppedCount > 0 ? `，另有${droppedCount}个任务未打印` : ''
  toastFailure(`打印中断，${printed}，${total}${dropped}`, 5000)
}

/** Removes a printer's waiting jobs, so that it doesn't print them unexpectedly once it is reachable again. Returns their number. */
function dropOtherJobsForPrinter(deviceId: string): number {
  // the first job is the current one
  const waitingJobs = jobs.splice(1)
  const droppedJobs = waitingJobs.filter(({ device }) => device.deviceId === deviceId)
  const remainingJobs = waitingJobs.filter(({ device }) => device.deviceId !== deviceId)
  jobs.push(...remainingJobs)
  for (const { onEnded } of droppedJobs) onEnded()
  return droppedJobs.length
}

/** Disconnects a device, so that other phones can connect to it, unless it is the chosen printer or still has jobs. */
export async function releasePrinter(deviceId: string): Promise<void> {
  const isChosen = deviceId === getChosenPrinter()?.deviceId
  const hasJobs = jobs.some(({ device }) => device.deviceId === deviceId)
  if (isChosen || hasJobs) return
  await bluetooth.disconnect(deviceId).catch(() => {})
}
