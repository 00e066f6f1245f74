import { isScreenCoveredByDialog } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a toast about codes is shown, in milliseconds. That is longer than usual, because the toast may list several codes. */
export const CODE_MESSAGE_TIME = 3000

interface UnknownCode {
  readonly reason: string
  readonly code: string
  readonly typedNumber: string
  readonly reportedAt: number
}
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

const formatUnknownCode = ({ code, typedNumber }: UnknownCode) => `${code} ${typedNumber}`.trim()
/** Lists the codes after their reasons, such as "未录入1001 5、1002；未查询到商品：1003". */
function formatUnknownCodes(unknownCodes: readonly UnknownCode[]): string {
  const reasons = new Set(unknownCodes.map(({ reason }) => reason))
  const groups = [...reasons].map(reason => {
    const codes = unknownCodes.filter(entry => entry.reason === reason)
    return reason + codes.map(formatUnknownCode).join('、')
  })
  return groups.join('；')
}

function showUnknownCodes(unknownCodes: readonly UnknownCode[]): void {
  overlay.unknownCodes =
    unknownCodes.length > 0 ? { text: formatUnknownCodes(unknownCodes), codes: unknownCodes } : undefined
}

function removeUnknownCodes(shouldRemove: (entry: UnknownCode) => boolean): void {
  const codes = overlay.unknownCodes?.codes ?? []
  const remainingCodes = codes.filter(entry => !shouldRemove(entry))
  // if nothing was removed, keep the list object: otherwise, a countdown that has already started would end
  if (remainingCodes.length < codes.length) showUnknownCodes(remainingCodes)
}

/** Adds a code to the list of unknown codes, with the reason and the typed number that belongs to the code. */
export function addToUnknownCodes(reason: string, code: string, typedNumber = ''): UnknownCode {
  const codes = overlay.unknownCodes?.codes ?? []
  const newEntry = { reason, code, typedNumber, reportedAt: performance.now() }

  // If the code is already listed without a number, replace that entry: the user has now typed the number, or scanned the code again.
  const replacedEntry = codes.find(entry => entry.code === code && !entry.typedNumber)
  const otherEntries = codes.filter(entry => entry !== replacedEntry)
  // a number doesn't change why the code wasn't entered
  if (replacedEntry && typedNumber) newEntry.reason = replacedEntry.reason

  showUnknownCodes([...otherEntries, newEntry])
  return newEntry
}

/** Adds a code to the list of unknown codes, and shows a toast. */
export function reportUnknownCode(reason: string, code: string, typedNumber?: string, isCodeTyped = false): void {
  const newEntry = addToUnknownCodes(reason, code, typedNumber)

  // the new toast replaces the previous one before it could be read, so repeat all recent codes
  const codes = overlay.unknownCodes?.codes ?? []
  const recentCodes = codes.filter(({ reportedAt }) => performance.now() - reportedAt < CODE_MESSAGE_TIME)
  toastFailure(formatUnknownCodes(recentCodes), CODE_MESSAGE_TIME)

  // a user who types a code sees the toast at once, so the code leaves the list together with the toast
  if (isCodeTyped) setTimeout(() => removeUnknownCodes(entry => entry === newEntry), CODE_MESSAGE_TIME)
}

/** Removes a code from the list of unknown codes after it has been found. */
export const removeFromUnknownCodes = (code: string): void => removeUnknownCodes(entry => entry.code === code)

/** How often to check whether the list is visible, in milliseconds. */
const CHECK_INTERVAL = 500

/** Called when the user touches the screen. Removes the list of unknown codes once it has been visible long enough to be read. */
export function hideUnknownCodesOnceSeen(): void {
  const { unknownCodes } = overlay
  if (!unknownCodes) return

  // while a dialog covers the list, the user can't read it, so each touch starts the countdown again
  const isCountdownRunning = unknownCodes.hasUserTouchedScreen && !isScreenCoveredByDialog()
  if (isCountdownRunning) return

  // `removeAfterReadingTime` stops an earlier countdown when it finds a new object here
  const seenCodes = { ...unknownCodes, hasUserTouchedScreen: true }
  overlay.unknownCodes = seenCodes
  removeAfterReadingTime(seenCodes)
}

/** Removes the list after it has been visible long enough to be read. Stops the countdown if another object replaces the list. */
function removeAfterReadingTime(seenCodes: UnknownCodes): void {
  // two or more codes take longer to read
  let remainingTime = CODE_MESSAGE_TIME * Math.min(seenCodes.codes.length, 2)
  const countDownWhileVisible = () => {
    const hasListChanged = overlay.unknownCodes !== seenCodes
    if (hasListChanged) return

    const isListVisible = !overlay.toast && overlay.spinners.length === 0 && !isScreenCoveredByDialog()
    if (isListVisible) remainingTime -= CHECK_INTERVAL
    if (remainingTime > 0) setTimeout(countDownWhileVisible, CHECK_INTERVAL)
    else overlay.unknownCodes = undefined
  }
  setTimeout(countDownWhileVisible, CHECK_INTERVAL)
}
