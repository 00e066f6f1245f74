import { bluetooth, NoAnswer } from '@/platform/bluetooth'
import { overlay, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { Uint8ArraysToUint8Array } from './print'
import { type BlueDevice, blueDevice } from './printer-link'

/** A printer takes so many bytes at a time, and wants so long before each piece. */
const PIECE = 20
const PAUSE = 100
/** How often a piece is sent again before the printer counts as gone. */
const TRIES = 10

interface Job {
  device: BlueDevice
  bytes: Uint8Array<ArrayBuffer>
  /** Where each label, or receipt, ends. */
  ends: readonly number[]
  /** What one of them is called. */
  unit: string
  position: number
  stopped: boolean
  /** It is printed, or won't be. */
  ended: () => void
}

const waiting: Job[] = []
let running = false
/** Printers that were left in the middle of a command. */
const interrupted = new Set<string>()

const pause = () => new Promise(resolve => setTimeout(resolve, PAUSE))
const whole = ({ ends, position }: Job) => ends.filter(end => end <= position).length

function tell(job: Job): void {
  const more = waiting.length > 1 ? `，还有${waiting.length - 1}个任务` : ''
  const text = `正在打印 ${whole(job)}/${job.ends.length}${more}`
  overlay.work = { text, stop: () => (job.stopped = true) }
}

/** What else waits for a printer that is gone would come out long after, unasked for. Says how many those were. */
function dropOthers({ device }: Job): number {
  const others = waiting.splice(1)
  const dropped = others.filter(other => other.device.deviceId === device.deviceId)
  waiting.push(...others.filter(other => !dropped.includes(other)))
  for (const { ended } of dropped) ended()
  return dropped.length
}

/** Sends a piece, again if need be; false when the printer doesn't take it. */
async function write({ device, bytes, position }: Job, to: number): Promise<boolean> {
  const { deviceId, serviceIds = '', characteristicId = '' } = device
  for (let tries = 0; tries < TRIES; tries++) {
    await pause()
    try {
      await bluetooth.write(deviceId, serviceIds, characteristicId, bytes.slice(position, to))
      return true
    } catch (error) {
      if (!(error instanceof NoAnswer)) continue
      // it may have arrived: sent again, it would stand there twice. A late answer would pass for that to the next piece
      await bluetooth.disconnect(deviceId).catch(() => {})
      return false
    }
  }
  return false
}

async function print(job: Job): Promise<void> {
  const { device, bytes, ends, unit } = job
  const { deviceId } = device
  const reached = await bluetooth.services(deviceId).then(
    () => true,
    () => false,
  )
  if (!reached) {
    toastFailure('请连接蓝牙打印机后打印', 3000)
    return
  }
  if (interrupted.delete(deviceId)) {
    // a line break ends what is left of the last label's command
    const ending = { ...job, bytes: Uint8Array.of(0x0d, 0x0a), position: 0 }
    if (!(await write(ending, 2))) interrupted.add(deviceId)
  }
  while (job.position < bytes.length) {
    tell(job)
    // the user's stop lets the label end that is being printed
    if (job.stopped && (job.position === 0 || ends.includes(job.position))) break
    const end = job.stopped ? (ends.find(end => end > job.position) ?? bytes.length) : bytes.length
    const to = Math.min(job.position + PIECE, end)
    if (!(await write(job, to))) {
      interrupted.add(deviceId)
      const dropped = dropOthers(job)
      const more = dropped > 0 ? `，另有${dropped}个任务未打印` : ''
      toastFailure(`打印中断，已完整打印${whole(job)}${unit}，共${ends.length}${unit}${more}`, 5000)
      return
    }
    job.position = to
  }
  if (job.stopped) toast(`已停止打印，已打印${whole(job)}${unit}`)
  else toastSuccess('打印完成')
}

/** One phone at a time can hold a printer: colleagues get it back unless it is the chosen one, or still prints. */
export async function letGo(deviceId: string): Promise<void> {
  if (deviceId === blueDevice()?.deviceId || waiting.some(({ device }) => device.deviceId === deviceId)) return
  await bluetooth.disconnect(deviceId).catch(() => {})
}

async function work(): Promise<void> {
  if (running) return
  running = true
  // a phone that locks itself would leave the printer in the middle of a label
  runtime.keepAwake(true)
  for (let job = waiting[0]; job; job = waiting[0]) {
    await print(job)
    waiting.shift()
    job.ended()
    // without a chosen one its link has ended, and may just be made anew
    if (blueDevice()) void letGo(job.device.deviceId)
  }
  running = false
  runtime.keepAwake(false)
  overlay.work = undefined
}

/**
 * Prints labels, one after the other, while the user goes on working. What was sent before comes first. Whoever waits for
 * the promise knows when nothing more comes.
 */
export async function printAll(parts: readonly Uint8Array[], device: BlueDevice, unit = '张'): Promise<void> {
  const bytes = Uint8ArraysToUint8Array(parts)
  if (bytes.length === 0) return
  let end = 0
  const ends = parts.map(part => (end += part.length))
  await new Promise<void>(ended => {
    waiting.push({ device, bytes, ends, unit, position: 0, stopped: false, ended })
    void work()
  })
}

/** Prints a receipt, or whatever else is one piece. */
export const writeData = (bytes: Uint8Array, device: BlueDevice): void => void printAll([bytes], device)
