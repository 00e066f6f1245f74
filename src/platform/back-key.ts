import { dialogs } from './dialogs'
import { back, currentScreen, screens } from './navigation'
import { getCurrentSpinner, overlay, SPINNER_DELAY, type Spinner } from './overlay'
import { scanHandlers } from './stray-scans'

/** Handles the phone's back key: cancels the spinner, closes the topmost dialog, or closes the screen. */
export function pressBack(): void {
  const spinner = getCurrentSpinner()
  if (spinner) {
    spinner.cancel?.()
    if (!isKeyMeantForScreenBeneath(spinner)) return
  }

  // like a tap, the back key shows that the user is looking at the screen (see `scans.ts`)
  scanHandlers.markScreenAsTouched()
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()
  // The key may open a question, such as whether to discard changes. Mark the screen as used, so that `TapShield` knows that the user
  // expects this question.
  overlay.lastUsedScreenId = screen?.id

  if (dialog) (dialog.onBack ?? dialog.close)()
  else if (screen?.onBack) screen.onBack()
  else back()
}

/** Whether the back key should also close the dialog or screen beneath a spinner. Called after the spinner was cancelled, if possible. */
function isKeyMeantForScreenBeneath(spinner: Spinner): boolean {
  const isStillBlocked = overlay.spinners.length > 0
  if (isStillBlocked) return false

  // if the spinner was visible, the user only wanted to cancel it
  const wasVisible = performance.now() - spinner.startedAt > SPINNER_DELAY
  if (wasVisible) return false

  // The user hasn't seen the spinner, so they mean what is beneath it. But this may be the second of two quick presses, which must not
  // leave the app.
  const wouldLeaveApp = dialogs.length === 0 && screens.length <= 1
  return !wouldLeaveApp
}

/** The number of spare entries in the browser's history. Nobody presses the back key more often than this while the app is busy. */
const SPARE_ENTRIES = 10

/**
 * Makes the browser's back key close the app's dialogs and screens, which have no entries in the browser's history. Instead, the app adds
 * spare entries and stays on the last one. When the back key leads to an earlier entry, the app returns to the last one and handles the
 * key.
 */
export function listenForBackKey(): void {
  // a restored window starts on a spare entry
  goToFirstHistoryEntry()
  // add the spare entries on a tap: browsers skip entries that were added without one, and the back key would then leave the app
  addEventListener('click', addSpareHistoryEntries, true)
  addEventListener('popstate', handleHistoryStep)
}

/**
 * Returns the number of the current entry, which `history.state` contains: 0 for the first one, `SPARE_ENTRIES` for the last one. The state
 * is null if the app hasn't set it yet.
 */
const getEntryNumber = (): number => history.state ?? 0

/**
 * Goes back to the first entry in the browser's history. When the browser restores a window, the app starts on the last of the
 * `SPARE_ENTRIES` entries that it had added to catch the back key. Each step back to an earlier entry would then load the app again.
 */
function goToFirstHistoryEntry(): void {
  const entry = getEntryNumber()
  const laterEntryCount = SPARE_ENTRIES - entry
  // The browser may have removed the oldest entries. If it has kept 8, for example, only 7 steps back are possible from the last one.
  const earlierEntryCount = history.length - 1 - laterEntryCount
  const stepsBack = Math.min(entry, earlierEntryCount)

  const isFirstEntry = stepsBack <= 0
  if (isFirstEntry) {
    history.replaceState(0, '')
    return
  }
  // wait until the page has loaded, because WebKit would otherwise cancel the loading
  addEventListener('load', () => setTimeout(() => history.go(-stepsBack)))
}

function addSpareHistoryEntries(): void {
  for (let entry = getEntryNumber() + 1; entry <= SPARE_ENTRIES; entry++) history.pushState(entry, '')
}

/**
 * Called after each step in the browser's history. The app stays on the last spare entry, so a step to an earlier entry means that the user
 * has pressed the back key.
 */
function handleHistoryStep(): void {
  const entry = getEntryNumber()
  // Return to the last entry first. That is another step, so the browser calls this function again, which then handles the key.
  const isEarlierEntry = entry > 0 && entry !== SPARE_ENTRIES
  if (isEarlierEntry) history.go(SPARE_ENTRIES - entry)
  if (entry === SPARE_ENTRIES) pressBack()
  // The entry is 0 if the user has typed an address, because `history.state` is then null. Ignore it here: the app opens the address after
  // the next reload.
}
