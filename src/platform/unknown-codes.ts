import { isScreenCoveredByDialog } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a toast about codes is shown, in milliseconds. That is longer than usual, because the toast may list several codes. */
export const CODE_MESSAGE_TIME = 3000

interface UnknownCode {
  /** Why the code wasn't entered. */
  readonly reason: string
  readonly code: string
  /** The quantity that the user has typed after the code. */
  readonly typedNumber: string
  readonly reportedAt: number
}
type NewUnknownCode = Pick<UnknownCode, 'reason' | 'code'> & { typedNumber?: string }
/**
 * Codes that weren't entered, for example because no product was found. Many users don't look at the screen while they scan, so the list
 * stays until they have seen it, and know what they still have to enter.
 */
export interface UnknownCodes {
  readonly text: string
  readonly codes: readonly UnknownCode[]
  /**
   * Whether the user has touched the screen since the list changed. Unless a dialog covers the list, they are now reading it: `App.vue`
   * shows all lines instead of the first ones, and the list disappears after a few seconds.
   */
  readonly hasUserTouchedScreen?: boolean
}

/** The timer of `removeAfterVisibleTime`, which removes the list once the user has read it. */
let countdown: ReturnType<typeof setTimeout> | undefined

const formatUnknownCode = ({ code, typedNumber }: UnknownCode) => `${code} ${typedNumber}`.trim()
/** Groups the codes by reason, such as "未录入1001 5、1002；未查询到商品：1003". A reason may end with a colon. */
function formatUnknownCodes(unknownCodes: readonly UnknownCode[]): string {
  const reasons = new Set(unknownCodes.map(({ reason }) => reason))
  const groups = [...reasons].map(reason => {
    const codes = unknownCodes.filter(entry => entry.reason === reason)
    return reason + codes.map(formatUnknownCode).join('、')
  })
  return groups.join('；')
}

/** Shows a new list of unknown codes. It stays until the user touches the screen again. */
function showUnknownCodes(unknownCodes: readonly UnknownCode[]): void {
  clearTimeout(countdown)
  overlay.unknownCodes =
    unknownCodes.length > 0 ? { text: formatUnknownCodes(unknownCodes), codes: unknownCodes } : undefined
}

function removeUnknownCodes(shouldRemove: (entry: UnknownCode) => boolean): void {
  const codes = overlay.unknownCodes?.codes ?? []
  const remainingCodes = codes.filter(entry => !shouldRemove(entry))
  // an unchanged list keeps its countdown
  if (remainingCodes.length < codes.length) showUnknownCodes(remainingCodes)
}

/**
 * Adds a code to the list of unknown codes, with the reason and the typed number that belongs to the code. If the number is added later,
 * the code keeps its first reason.
 */
export function addToUnknownCodes({ reason, code, typedNumber = '' }: NewUnknownCode): UnknownCode {
  const codes = overlay.unknownCodes?.codes ?? []
  // If the code is already listed without a number, replace that entry: the user has now typed the number, or scanned the code again.
  const replacedEntry = codes.find(entry => entry.code === code && !entry.typedNumber)
  const otherEntries = codes.filter(entry => entry !== replacedEntry)

  const earlierReason = typedNumber ? replacedEntry?.reason : undefined
  const newEntry = { reason: earlierReason ?? reason, code, typedNumber, reportedAt: performance.now() }
  showUnknownCodes([...otherEntries, newEntry])
  return newEntry
}

/** Adds a code to the list of unknown codes, and shows a toast. `isTyped` is true if the user has typed the code by hand. */
export function reportUnknownCode({ isTyped = false, ...unknownCode }: NewUnknownCode & { isTyped?: boolean }): void {
  const newEntry = addToUnknownCodes(unknownCode)

  // the new toast replaces the previous one before it could be read, so repeat all recent codes
  const codes = overlay.unknownCodes?.codes ?? []
  const recentCodes = codes.filter(({ reportedAt }) => performance.now() - reportedAt < CODE_MESSAGE_TIME)
  toastFailure(formatUnknownCodes(recentCodes), CODE_MESSAGE_TIME)

  // a user who types a code sees the toast at once, so the code leaves the list together with the toast
  if (isTyped) setTimeout(() => removeUnknownCodes(entry => entry === newEntry), CODE_MESSAGE_TIME)
}

/** Removes a code from the list of unknown codes after it has been found. */
export const removeFromUnknownCodes = (code: string): void => removeUnknownCodes(entry => entry.code === code)

/** How often to check whether the list is visible, in milliseconds. */
const CHECK_INTERVAL = 500

/** Called when the user touches the screen. Removes the list of unknown codes after they have had time to read it. */
export function startRemovingUnknownCodes(): void {
  const { unknownCodes } = overlay
  if (!unknownCodes) return

  // another touch changes nothing, unless a dialog covers the list: the user then needs the full time once they see the list again
  const isUserReading = unknownCodes.hasUserTouchedScreen && !isScreenCoveredByDialog()
  if (isUserReading) return

  overlay.unknownCodes = { ...unknownCodes, hasUserTouchedScreen: true }
  // two or more codes take longer to read
  const readingTime = CODE_MESSAGE_TIME * Math.min(unknownCodes.codes.length, 2)
  removeAfterVisibleTime(readingTime)
}

/** Removes the list of unknown codes after it has been visible for `remainingTime` milliseconds. */
function removeAfterVisibleTime(remainingTime: number): void {
  clearTimeout(countdown)
  countdown = setTimeout(() => {
    const isListVisible = !overlay.toast && overlay.spinners.length === 0 && !isScreenCoveredByDialog()
    const newRemainingTime = isListVisible ? remainingTime - CHECK_INTERVAL : remainingTime
    if (newRemainingTime > 0) removeAfterVisibleTime(newRemainingTime)
    else overlay.unknownCodes = undefined
  }, CHECK_INTERVAL)
}
