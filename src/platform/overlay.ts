import { shallowReactive } from 'vue'
import type { Missed } from './missed-codes'

interface Mask {
  readonly text: string
  /** Cancels the wait. Missing if the request changes data, because that can't be cancelled. */
  readonly cancel?: () => void
  readonly since: number
  /** Whether the user has cancelled the wait and gone on with something else. */
  isGivenUp?: boolean
}

/** A wait that ends within this time isn't shown, in milliseconds. */
export const SHOWN_AFTER = 240

interface Work {
  readonly text: string
  stop(): void
}

/** Whether a toast tells the user what to do next, that something was done, or that something failed. */
type Tone = 'hint' | 'success' | 'failure'

/** What can lie over any screen: the toast, the masks of running requests, and some notices. */
export const overlay = shallowReactive({
  toast: '',
  tone: 'hint' as Tone,
  /** The number of toasts so far: the same text again is a new message. */
  told: 0,
  /** Notices that are shown while there is no toast, for as long as they apply. Only the first one is visible. */
  waiting: [] as readonly Readonly<{ text: string }>[],
  /** Scanned codes that had no result. They are shown above the notices until the user has seen them. */
  missed: undefined as Missed | undefined,
  masks: [] as readonly Mask[],
  /** Work that goes on in the background, such as a print job. */
  work: undefined as Work | undefined,
  /** The id of the screen that the user last tapped or typed on. A dialog that opens by itself over another screen is still unread. */
  usedScreen: undefined as number | undefined,
  /** How many times something has moved under the user's finger. */
  moved: 0,
})

/** A tap within this time after another one may be the second half of a double tap, in milliseconds. */
export const DOUBLE_TAP = 300

/** Call this when content moves under the user's finger: taps are then ignored for a moment, since they were meant for the old content. */
export const moved = (): void => void overlay.moved++

let toastEnd: ReturnType<typeof setTimeout> | undefined
let hushed = false

/** Suppresses toasts until the current task has ended, because the user has already been told about the same problem. */
export function hush(): void {
  hushed = true
  setTimeout(() => (hushed = false))
}

export function toast(text: unknown, milliseconds = 2000, tone: Tone = 'hint'): void {
  if (hushed) return
  clearTimeout(toastEnd)
  overlay.toast = typeof text === 'string' ? text : ''
  overlay.tone = tone
  overlay.told++
  if (overlay.toast) toastEnd = setTimeout(() => (overlay.toast = ''), milliseconds)
}

/** Shows that something was done, such as saved, sent or printed. */
export const toastSuccess = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'success')

/** Shows that something failed or wasn't found. For what the user still has to fill in or choose, use `toast`. */
export const toastFailure = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'failure')

/**
 * Returns a function that shows the current success message again, or `unsaid` if there is none. Call this before reloading data after an
 * action. If only the reload fails, its error message would look as if the action had failed, and the user would repeat the action.
 */
export function saidNow(unsaid = ''): () => void {
  const { toast: said, tone } = overlay
  const text = (tone === 'success' && said) || unsaid
  return () => {
    if (text) toastSuccess(text)
  }
}

/** Blocks the screen until the returned function is called. If there are several masks, the last one to end unblocks the screen. */
export function showMask(text = '加载中', giveUp?: () => void): () => void {
  const cancel = () => {
    mask.isGivenUp = true
    giveUp?.()
  }
  const mask: Mask = { text, cancel: giveUp && cancel, since: performance.now() }
  overlay.masks = [...overlay.masks, mask]
  return () => {
    overlay.masks = overlay.masks.filter(other => other !== mask)
  }
}

/** Returns the topmost mask. If the user cancels that wait, the results of requests that start now are ignored. */
export const currentWait = (): Mask | undefined => overlay.masks[overlay.masks.length - 1]

export async function masked<T>(text: string, work: () => Promise<T>): Promise<T> {
  const end = showMask(text)
  try {
    return await work()
  } finally {
    end()
  }
}

export function clearMasks(): void {
  overlay.masks = []
}
