import { shallowReactive } from 'vue'
import type { UnknownCodes } from './unknown-codes'

export interface Spinner {
  readonly text: string
  /** Cancels the wait. Undefined if the user can't cancel it, for example because the request changes data. */
  readonly cancel?: () => void
  readonly startedAt: number
  /** Whether the user has cancelled the wait and gone on with something else. */
  isCancelled?: boolean
}

/** The delay before a spinner becomes visible, in milliseconds. Until then, it only blocks taps. */
export const SPINNER_DELAY = 240

interface BackgroundWork {
  readonly text: string
  stop(): void
}

/** The kind of message in a toast: what the user has to do next, that something was done, or that something failed. */
type ToastTone = 'hint' | 'success' | 'failure'

/** What can appear over any screen: the toast, the spinners of running requests, and some notices. */
export const overlay = shallowReactive({
  toast: '',
  tone: 'hint' as ToastTone,
  /** The number of toasts so far. It shows that a toast is new even if the text is the same as before. */
  toastCount: 0,
  /** Notices that are shown while there is no toast, for as long as they apply. Only the first one is visible. */
  notices: [] as readonly Readonly<{ text: string }>[],
  /**
   * Scanned codes that weren't entered, for example because no product was found. They are shown above the notices until the user has seen
   * them.
   */
  unknownCodes: undefined as UnknownCodes | undefined,
  /** The spinners that block the screen while the user waits. */
  spinners: [] as readonly Spinner[],
  /** Work that goes on in the background, such as a print job. */
  backgroundWork: undefined as BackgroundWork | undefined,
  /**
   * The id of the screen on which the user last tapped or typed. They don't expect a dialog that opens over another screen, so `TapShield`
   * blocks their taps there for longer.
   */
  lastUsedScreenId: undefined as number | undefined,
  /** How many times content has moved under the user's finger. Each time, `TapShield` ignores taps for a moment. */
  moveCount: 0,
})

/** The longest time between the two taps of a double tap, in milliseconds. */
export const DOUBLE_TAP_TIME = 300

/** Call this when content moves under the user's finger: taps are then ignored for a moment, since they were meant for the old content. */
export const ignoreStaleTaps = (): void => void overlay.moveCount++

let toastTimer: ReturnType<typeof setTimeout> | undefined
let areToastsSuppressed = false

/** Suppresses toasts until the event loop's next task, because the user has already been told about the same problem. */
export function suppressToasts(): void {
  areToastsSuppressed = true
  setTimeout(() => (areToastsSuppressed = false))
}

export function toast(text: unknown, milliseconds = 2000, tone: ToastTone = 'hint'): void {
  if (areToastsSuppressed) return
  clearTimeout(toastTimer)
  overlay.toast = typeof text === 'string' ? text : ''
  overlay.tone = tone
  overlay.toastCount++
  if (overlay.toast) toastTimer = setTimeout(() => (overlay.toast = ''), milliseconds)
}

/** Shows that an action has succeeded, such as saving, sending or printing. */
export const toastSuccess = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'success')

/** Shows that something failed or wasn't found. For what the user still has to fill in or choose, use `toast`. */
export const toastFailure = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'failure')

/**
 * Remembers the success message that is now on the screen, or `fallback` if there is none. Returns a function that shows the message again.
 *
 * Used when data is reloaded after an action, such as saving. If the reload fails, its error message replaces the success message. The user
 * would then think that the action has failed, and repeat it.
 */
export function prepareToRepeatSuccessToast(fallback = ''): () => void {
  const isSuccessVisible = overlay.tone === 'success' && overlay.toast !== ''
  const successMessage = isSuccessVisible ? overlay.toast : fallback
  return () => {
    if (successMessage) toastSuccess(successMessage)
  }
}

/** Blocks the screen until the returned function is called. With several spinners, the screen stays blocked until all have ended. */
export function showSpinner(text = '加载中', onCancel?: () => void): () => void {
  // called when the user cancels the wait; the spinner stays until the caller removes it
  const cancelWait = () => {
    spinner.isCancelled = true
    onCancel?.()
  }
  const canCancel = onCancel !== undefined
  const spinner: Spinner = { text, cancel: canCancel ? cancelWait : undefined, startedAt: performance.now() }
  overlay.spinners = [...overlay.spinners, spinner]
  return () => {
    overlay.spinners = overlay.spinners.filter(other => other !== spinner)
  }
}

/**
 * Returns the topmost spinner. Requests that start while it is shown belong to it: if the user cancels the spinner, the results of these
 * requests are ignored.
 */
export const getCurrentSpinner = (): Spinner | undefined => overlay.spinners[overlay.spinners.length - 1]

export async function runWithSpinner<T>(text: string, operation: () => Promise<T>): Promise<T> {
  const end = showSpinner(text)
  try {
    return await operation()
  } finally {
    end()
  }
}

export function hideAllSpinners(): void {
  overlay.spinners = []
}
