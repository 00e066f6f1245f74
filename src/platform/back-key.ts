import { dialogs } from './dialogs'
import { back, currentScreen, screens } from './navigation'
import { getCurrentSpinner, overlay, SPINNER_DELAY } from './overlay'
import { scanHandlers } from './stray-scans'

/** Handles the phone's back key: cancels the spinner, closes the topmost dialog, or closes the screen. */
export function pressBack(): void {
  const spinner = getCurrentSpinner()
  if (spinner) {
    spinner.cancel?.()
    const isStillBlocked = overlay.masks.length > 0
    const wasVisible = performance.now() - spinner.startedAt > SPINNER_DELAY
    // Stop here if the spinner can't be cancelled, or if it was already visible, because the user then only wanted to cancel it. While it
    // is still invisible, the user can only mean the dialog or screen beneath it, so go on.
    if (isStillBlocked || wasVisible) return
    // this may be the second of two quick presses, which must not leave the app
    if (dialogs.length === 0 && screens.length <= 1) return
  }

  // like a tap, the back key shows that the user is looking at the screen (see `scans.ts`)
  scanHandlers.markScreenAsTouched()
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()
  // the user expects a question that opens now, such as whether to discard changes, so `TapShield` needn't block their taps for longer
  overlay.lastUsedScreenId = screen?.id

  if (dialog) (dialog.onBack ?? dialog.close)()
  else if (screen?.onBack) screen.onBack()
  else back()
}

/** The number of spare entries in the browser's history. Nobody presses the back key more often than this while the app is busy. */
const SPARE_ENTRIES = 10

/**
 * Makes the browser's back key close the app's dialogs and screens, which have no entries in the browser's history. Instead, the app adds
 * spare entries and stays on the last one. When the back key leads to an earlier entry, the app returns to the last one and handles the
 * key.
 */
export function listenForBackKey(): void {
  // When the browser restores a window, the app starts on the last spare entry, and each step back to an earlier one would load the app
  // again. So go back to the first entry that the browser has kept.
  const laterEntryCount = SPARE_ENTRIES - history.state
  const earlierEntryCount = Math.min(history.state, history.length - 1 - laterEntryCount)
  // wait until the page has loaded, because WebKit would otherwise cancel the loading
  if (earlierEntryCount > 0) addEventListener('load', () => setTimeout(() => history.go(-earlierEntryCount)))
  else history.replaceState(0, '')

  // add the spare entries on a tap: browsers skip entries that were added without one, and the back key would then leave the app
  const addSpareHistoryEntries = () => {
    for (let entry = (history.state ?? 0) + 1; entry <= SPARE_ENTRIES; entry++) history.pushState(entry, '')
  }
  addEventListener('click', addSpareHistoryEntries, true)

  addEventListener('popstate', () => {
    // `history.state` is null if the user has typed an address. Ignore it here: the app opens the address after the next reload.
    if (history.state === SPARE_ENTRIES) pressBack()
    else if (history.state > 0) history.go(SPARE_ENTRIES - history.state)
  })
}
