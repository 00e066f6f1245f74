import { bluetooth, NoAnswer } from '@/platform/bluetooth'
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

const waitBeforeChunk = () => new Promise(resolve => setTimeout(resolve, PAUSE_MS))
const countCompletedPrintouts = ({ partEnds, sentBytes }: Job) => partEnds.filter(end => end <= sentBytes).length

function showProgress(job: Job): void {
  const more = jobs.length > 1 ? `，还有${jobs.length - 1}个任务` : ''
  const text = `正在打印 ${countCompletedPrintouts(job)}/${job.partEnds.length}${more}`
  overlay.backgroundWork = { text, stop: () => (job.isStopped = true) }
}

/**
 * Removes all other jobs for an unreachable printer from the queue, so that the printer doesn't print them unexpectedly once it is
 * reachable again. Returns the number of removed jobs.
 */
function dropJobsForSamePrinter({ device }: Job): number {
  const others = jobs.splice(1)
  const dropped = others.filter(other => other.device.deviceId === device.deviceId)
  jobs.push(...others.filter(other => !dropped.includes(other)))
  for (const { onEnded } of dropped) onEnded()
  return dropped.length
}

/** Sends the next chunk of a job, several times if necessary. Returns false if the printer hasn't confirmed it. */
async function sendNextChunk({ device, bytes, sentBytes }: Job, to: number): Promise<boolean> {
  const { deviceId, serviceIds = '', characteristicId = '' } = device
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    await waitBeforeChunk()
    try {
      await bluetooth.write(deviceId, serviceIds, characteristicId, bytes.slice(sentBytes, to))
      return true
    } catch (error) {
      if (!(error instanceof NoAnswer)) continue
      // The chunk may have arrived, and would be printed twice if it was sent again. Disconnect, because a late response to this chunk
      // would be taken for the response to the next one.
      await bluetooth.disconnect(deviceId).catch(() => {})
      return false
    }
  }
  return false
}

async function printJob(job: Job): Promise<void> {
  const { device, bytes, partEnds, measureWord } = job
  const { deviceId } = device
  const reached = await bluetooth.getServices(deviceId).then(
    () => true,
    () => false,
  )
  if (!reached) {
    toastFailure('请连接蓝牙打印机后打印', 3000)
    return
  }
  if (interruptedPrinters.delete(deviceId)) {
    // a line break ends the incomplete command of the interrupted job
    const ending = { ...job, bytes: Uint8Array.of(0x0d, 0x0a), sentBytes: 0 }
    if (!(await sendNextChunk(ending, 2))) interruptedPrinters.add(deviceId)
  }
  while (job.sentBytes < bytes.length) {
    showProgress(job)
    // when the user stops the job, the current label is still completed
    if (job.isStopped && (job.sentBytes === 0 || partEnds.includes(job.sentBytes))) break
    const end = job.isStopped ? (partEnds.find(end => end > job.sentBytes) ?? bytes.length) : bytes.length
    const to = Math.min(job.sentBytes + CHUNK_BYTES, end)
    if (!(await sendNextChunk(job, to))) {
      interruptedPrinters.add(deviceId)
      const dropped = dropJobsForSamePrinter(job)
      const more = dropped > 0 ? `，另有${dropped}个任务未打印` : ''
      toastFailure(
        `打印中断，已完整打印${countCompletedPrintouts(job)}${measureWord}，共${partEnds.length}${measureWord}${more}`,
        5000,
      )
      return
    }
    job.sentBytes = to
  }
  if (job.isStopped) toast(`已停止打印，已打印${countCompletedPrintouts(job)}${measureWord}`)
  else toastSuccess('打印完成')
}

/**
 * Disconnects a device, unless it is the chosen printer or still has jobs. A printer can only be connected to one phone at a time,
 * and colleagues may need it.
 */
export async function releasePrinter(deviceId: string): Promise<void> {
  if (deviceId === getChosenPrinter()?.deviceId || jobs.some(({ device }) => device.deviceId === deviceId)) return
  await bluetooth.disconnect(deviceId).catch(() => {})
}

async function processPrintJobs(): Promise<void> {
  if (isRunning) return
  isRunning = true
  // keep the phone awake: if it locked itself, printing would stop in the middle of a label
  runtime.keepAwake(true)
  for (let job = jobs[0]; job; job = jobs[0]) {
    await printJob(job)
    jobs.shift()
    job.onEnded()
    // if there is no chosen printer any more, the connection has already ended. Don't disconnect then, because the app may be reconnecting
    // right now
    if (getChosenPrinter()) void releasePrinter(job.device.deviceId)
  }
  isRunning = false
  runtime.keepAwake(false)
  overlay.backgroundWork = undefined
}

/**
 * Prints labels or receipts, one per part, in the background. Jobs that are already in the queue come first. The promise resolves when
 * the job is finished or has been dropped.
 */
export async function printAll(parts: readonly Uint8Array[], device: BlueDevice, measureWord = '张'): Promise<void> {
  const bytes = Uint8ArraysToUint8Array(parts)
  if (bytes.length === 0) return
  let end = 0
  const partEnds = parts.map(part => (end += part.length))
  await new Promise<void>(onEnded => {
    jobs.push({ device, bytes, partEnds, measureWord, sentBytes: 0, isStopped: false, onEnded })
    void processPrintJobs()
  })
}

/** Prints a single receipt or label. */
export const writeData = (bytes: Uint8Array, device: BlueDevice): void => void printAll([bytes], device)
