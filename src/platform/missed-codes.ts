import { isScreenCovered } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a toast about codes is shown, in milliseconds. That is longer than usual, because the toast may list several codes. */
export const CODE_MESSAGE_TIME = 3000

interface MissedCode {
  readonly reason: string
  readonly code: string
  readonly typedNumber: string
  readonly reportedAt: number
}
/**
 * Codes that weren't entered, for example because no product was found. The list stays on the screen until the user has looked at it, so
 * that they know what they still have to enter.
 */
export interface MissedCodes {
  readonly text: string
  readonly codes: readonly MissedCode[]
  /** Whether the user has touched the screen and no dialog covers the list. The list is then shown in full, and soon disappears. */
  readonly isRead?: boolean
}

const formatMissedCode = ({ code, typedNumber }: MissedCode) => `${code} ${typedNumber}`.trim()
function formatMissedCodes(missedCodes: readonly MissedCode[]): string {
  const reasons = [...new Set(missedCodes.map(({ reason }) => reason))]
  const getCodes = (reason: string) => missedCodes.filter(missed => missed.reason === reason).map(formatMissedCode)
  return reasons.map(reason => reason + getCodes(reason).join('、')).join('；')
}

function showMissedCodes(all: readonly MissedCode[]): void {
  overlay.missed = all.length > 0 ? { text: formatMissedCodes(all), codes: all } : undefined
}

function removeMissedCodes(shouldRemove: (missed: MissedCode) => boolean): void {
  const { codes: all = [] } = overlay.missed ?? {}
  if (all.some(shouldRemove)) showMissedCodes(all.filter(missed => !shouldRemove(missed)))
}

/** Adds a code to the list of missed codes, with the reason and the number that the user typed after the code. */
export function listMissedCode(reason: string, code: string, typedNumber = ''): MissedCode {
  const { codes: all = [] } = overlay.missed ?? {}
  // If the code is already listed without a number, replace that entry: the user has now typed the number, or scanned the code again.
  const earlier = all.find(missed => missed.code === code && !missed.typedNumber)
  const firstReason = typedNumber && earlier ? earlier.reason : reason
  const missed = { reason: firstReason, code, typedNumber, reportedAt: performance.now() }
  showMissedCodes([...all.filter(other => other !== earlier), missed])
  return missed
}

/**
 * Adds a code to the list of missed codes, and shows a toast. The toast repeats all recent codes, because several toasts in quick
 * succession couldn't be read. With `isTyped`, the code disappears from the list together with the toast: users who type a code see the
 * toast at once.
 */
export function reportMissedCode(reason: string, code: string, typedNumber?: string, isTyped = false): void {
  const missed = listMissedCode(reason, code, typedNumber)
  const isRecent = ({ reportedAt }: MissedCode) => performance.now() - reportedAt < CODE_MESSAGE_TIME
  toastFailure(formatMissedCodes(overlay.missed?.codes.filter(isRecent) ?? []), CODE_MESSAGE_TIME)
  if (isTyped) setTimeout(() => removeMissedCodes(other => other === missed), CODE_MESSAGE_TIME)
}

/** Removes a code from the list of missed codes after it has been found. */
export const removeFromMissedCodes = (code: string): void => removeMissedCodes(missed => missed.code === code)

/** How often to check whether the list is visible, in milliseconds. */
const CHECK_INTERVAL = 500

/** Called when the user touches the screen. Removes the list of missed codes once it has been visible long enough to be read. */
export function hideMissedCodesOnceRead(): void {
  const { missed } = overlay
  if (!missed || missed.isRead) return
  const read: MissedCodes = {
    ...missed,
    get isRead() {
      return !isScreenCovered()
    },
  }
  overlay.missed = read
  // two or more codes take longer to read
  let remainingTime = CODE_MESSAGE_TIME * Math.min(missed.codes.length, 2)
  const check = () => {
    if (overlay.missed !== read) return
    if (!overlay.toast && overlay.masks.length === 0 && read.isRead) remainingTime -= CHECK_INTERVAL
    if (remainingTime > 0) setTimeout(check, CHECK_INTERVAL)
    else overlay.missed = undefined
  }
  setTimeout(check, CHECK_INTERVAL)
}
