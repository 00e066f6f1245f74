import { isScreenCovered } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a message with codes stays on the screen, in milliseconds. It may list several codes. */
export const CODE_MESSAGE_TIME = 3000

interface MissedCode {
  readonly why: string
  readonly code: string
  readonly figure: string
  readonly at: number
}
/** Scanned codes that had no result since the user last looked at the screen. The text tells the user what they still have to enter. */
export interface MissedCodes {
  readonly text: string
  readonly all: readonly MissedCode[]
  /** Whether the user has touched the screen and no dialog covers the list. It is then shown in full, and disappears soon. */
  readonly isRead?: boolean
}

const nameOf = ({ code, figure }: MissedCode) => `${code} ${figure}`.trim()
function textOf(misses: readonly MissedCode[]): string {
  const reasons = [...new Set(misses.map(({ why }) => why))]
  const namesOf = (reason: string) => misses.filter(({ why }) => why === reason).map(nameOf)
  return reasons.map(reason => reason + namesOf(reason).join('、')).join('；')
}

function showMissedCodes(all: readonly MissedCode[]): void {
  overlay.missed = all.length > 0 ? { text: textOf(all), all } : undefined
}

function removeMissedCodes(isOver: (one: MissedCode) => boolean): void {
  const { all = [] } = overlay.missed ?? {}
  if (all.some(isOver)) showMissedCodes(all.filter(one => !isOver(one)))
}

/** Lists a scanned code that had no result, with the number that was typed after it. */
export function listMissedCode(why: string, code: string, figure = ''): MissedCode {
  const { all = [] } = overlay.missed ?? {}
  // replace an earlier entry of this code without a number: the number was still being typed then, or the code was scanned again
  const before = all.find(one => one.code === code && !one.figure)
  const reason = figure && before ? before.why : why
  const one = { why: reason, code, figure, at: performance.now() }
  showMissedCodes([...all.filter(other => other !== before), one])
  return one
}

/**
 * Lists a code that had no result, and shows a toast. The toast repeats all recent codes, since several may follow each other too quickly
 * to be read one by one. A code that the user typed themselves is removed from the list together with the toast.
 */
export function reportMissedCode(why: string, code: string, figure?: string, isTyped = false): void {
  const one = listMissedCode(why, code, figure)
  const isNew = ({ at }: MissedCode) => performance.now() - at < CODE_MESSAGE_TIME
  toastFailure(textOf(overlay.missed?.all.filter(isNew) ?? []), CODE_MESSAGE_TIME)
  if (isTyped) setTimeout(() => removeMissedCodes(other => other === one), CODE_MESSAGE_TIME)
}

/** Removes a code from the list because it has been found now. */
export const removeFoundCode = (code: string): void => removeMissedCodes(one => one.code === code)

/** How often to check whether something covers the list, in milliseconds. */
const CHECK_INTERVAL = 500

/** Called when the user touches the screen. Removes the list after it has been visible long enough to be read. */
export function hideReadCodes(): void {
  const { missed } = overlay
  if (!missed || missed.isRead) return
  const read: MissedCodes = {
    ...missed,
    get isRead() {
      return !isScreenCovered()
    },
  }
  overlay.missed = read
  // several codes take longer to read
  let left = CODE_MESSAGE_TIME * Math.min(missed.all.length, 2)
  const go = () => {
    if (overlay.missed !== read) return
    if (!overlay.toast && overlay.masks.length === 0 && read.isRead) left -= CHECK_INTERVAL
    if (left > 0) setTimeout(go, CHECK_INTERVAL)
    else overlay.missed = undefined
  }
  setTimeout(go, CHECK_INTERVAL)
}
