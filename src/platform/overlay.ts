import { shallowReactive } from 'vue'
import type { Missed } from './missed-codes'

interface Mask {
  readonly text: string
  /** Gives the wait up; what changes something can't be given up. */
  readonly cancel?: () => void
  readonly since: number
  /** The user has given it up, and does other things by now. */
  isGivenUp?: boolean
}

/** A wait that is over sooner isn't shown. */
export const SHOWN_AFTER = 240

interface Work {
  readonly text: string
  stop(): void
}

/** Whether a message tells what to do next, that something is done, or that it is not. */
type Tone = 'hint' | 'success' | 'failure'

/** What lies over every screen for a moment: one toast, and the masks of the work that is running. */
export const overlay = shallowReactive({
  toast: '',
  tone: 'hint' as Tone,
  /** Counts the toasts: the same text again is another message. */
  told: 0,
  /** What stands there whenever nothing else is said, for as long as it holds; the first is shown. */
  waiting: [] as readonly Readonly<{ text: string }>[],
  /** What scanned codes have brought to nothing stands there, too, until the user has seen it. */
  missed: undefined as Missed | undefined,
  masks: [] as readonly Mask[],
  /** What goes on while the user does other things: a print. */
  work: undefined as Work | undefined,
  /** The screen that was used last, as far as that did anything: what comes by itself over another one hasn't been read yet. */
  usedScreen: undefined as number | undefined,
  /** Counts how often something has moved under the user's finger. */
  moved: 0,
})

/** So many milliseconds after a tap another one may still be its second half. */
export const DOUBLE_TAP = 300

/** Another thing is under the finger than a moment ago: a tap meant for the first must not reach it. */
export const moved = (): void => void overlay.moved++

let toastEnd: ReturnType<typeof setTimeout> | undefined
let hushed = false

/** The user knows already: whoever is about to hear of the same thing says nothing more. */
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

/** Something is saved, sent, printed: it is done. */
export const toastSuccess = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'success')

/** Something was not done, or not found. What the user has yet to fill in or choose is a hint. */
export const toastFailure = (text: unknown, milliseconds?: number): void => toast(text, milliseconds, 'failure')

/**
 * Gives what says again that something is done, if that stands there now. What has just been done is looked at afterwards;
 * where only that look fails, its failure would be read as that of the deed, and who reads that does it twice. What is done
 * without a word names here what is said then.
 */
export function saidNow(unsaid = ''): () => void {
  const { toast: said, tone } = overlay
  const text = (tone === 'success' && said) || unsaid
  return () => {
    if (text) toastSuccess(text)
  }
}

/** Blocks the screen until the returned function is called. Masks are counted: the last one to end frees the screen. */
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

/** The wait that holds the screen: what is asked for meanwhile is asked for it. */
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
