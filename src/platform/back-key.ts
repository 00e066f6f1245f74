import { dialogs } from './dialogs'
import { back, currentScreen, screens } from './navigation'
import { getCurrentSpinner, overlay, SPINNER_DELAY } from './overlay'
import { scanHandlers } from './stray-scans'

/** Handles the phone's back key: cancels the spinner, closes the topmost dialog, or closes the screen. */
export function pressBack(): void {
  const spinner = getCurrentSpinner()
  if (!spinner) {
    closeDialogOrScreen()
    return
  }

  const isSpinnerVisible = performance.now() - spinner.startedAt > SPINNER_DELAY
  spinner.cancel?.()
  // a user who hasn't seen the spinner yet wants to close the dialog or screen beneath it
  if (isSpinnerVisible) return

  // another spinner is left, or this one can't be cancelled
  const isStillBlocked = overlay.spinners.length > 0
  // this may be the second of two quick presses, which must not leave the app
  const wouldLeaveApp = dialogs.length === 0 && screens.length <= 1
  if (!isStillBlocked && !wouldLeaveApp) closeDialogOrScreen()
}

/** Closes the topmost dialog or, without one, the current screen. Either may have a function of its own for the back key. */
function closeDialogOrScreen(): void {
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()

  // like a tap, the key shows that the user is looking at the screen: the next typed number then belongs to what they see
  scanHandlers.markScreenAsTouched()
  // the key may open a question, such as whether to discard changes, and `TapShield` then knows that the user expects it
  overlay.lastUsedScreenId = screen?.id

  if (dialog?.onBack) dialog.onBack()
  else if (dialog) dialog.close()
  else if (screen?.onBack) screen.onBack()
  else back()
}

/**
 * The number of the last spare entry in the browser's history. The first entry has the number 0. Nobody presses the back key more often
 * than this while the app is busy.
 */
const LAST_ENTRY = 10

/**
 * Makes the browser's back key close the app's dialogs and screens. For this, the app adds spare entries to the browser's history. When the
 * back key leaves the last entry, the app returns to it, and closes a dialog or screen instead.
 */
export function listenForBackKey(): void {
  // a restored window still has the spare entries from before
  goToFirstHistoryEntry()
  // add the spare entries on a tap: browsers skip entries that were added without one, and the back key would then leave the app
  addEventListener('click', addSpareHistoryEntries, true)
  addEventListener('popstate', handleHistoryStep)
}

/**
 * Returns the number of the current entry, which `history.state` contains: 0 for the first one, `LAST_ENTRY` for the last one. The state
 * is null if the app hasn't set it yet.
 */
const getEntryNumber = (): number => history.state ?? 0

/**
 * Goes back to the first of the app's entries in the browser's history. After the browser has restored a window, the app starts on the last
 * entry. Each press of the back key would then load the app again, instead of closing a dialog or screen.
 */
function goToFirstHistoryEntry(): void {
  const stepsBack = countStepsToFirstEntry()
  if (stepsBack <= 0) {
    // this entry is now the first one, so its number is 0
    history.replaceState(0, '')
    return
  }
  // the page is still loading, and WebKit would cancel that if the app went back now
  addEventListener('load', () => setTimeout(() => returnToFirstEntry(stepsBack)))
}

/**
 * Returns how many steps lead from the current entry back to the first of the app's entries. That one may no longer have the number 0,
 * because the browser removes the oldest entries of a long history.
 */
function countStepsToFirstEntry(): number {
  const entryNumber = getEntryNumber()
  const laterEntryCount = LAST_ENTRY - entryNumber
  // includes pages from before the app, but not the entries that the browser has removed
  const earlierEntryCount = history.length - 1 - laterEntryCount
  return Math.min(entryNumber, earlierEntryCount)
}

/**
 * Whether the app itself has gone back to its first entry, and hasn't added spare entries since. Otherwise, the back key has led there:
 * Firefox skips entries without a tap.
 */
let hasReturnedToFirstEntry = false
export function returnToFirstEntry(stepsBack: number): void {
  hasReturnedToFirstEntry = true
  history.go(-stepsBack)
}

function addSpareHistoryEntries(): void {
  if (getEntryNumber() === LAST_ENTRY) return
  hasReturnedToFirstEntry = false
  for (let entry = getEntryNumber() + 1; entry <= LAST_ENTRY; entry++) history.pushState(entry, '')
}

/** Called after each step in the browser's history. A step back from the last entry means that the user has pressed the back key. */
function handleHistoryStep(): void {
  const entry = getEntryNumber()
  if (history.state === null) {
    // the user has typed an address, which opens after the next reload; the next tap adds new spare entries after it
    history.replaceState(0, '')
  } else if (entry === LAST_ENTRY) {
    pressBack()
  } else if (!hasReturnedToFirstEntry) {
    // return to the last entry: the browser then calls this function again, and the key is handled above
    history.go(LAST_ENTRY - entry)
  }
}
