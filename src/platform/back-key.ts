import { dialogs } from './dialogs'
import { back, currentScreen, screens } from './navigation'
import { currentWait, overlay, SHOWN_AFTER } from './overlay'
import { claims } from './stray-scans'

/** The phone's back key: a wait is given up if it can be, then the topmost dialog takes it, then the screen's own back entry. */
export function pressBack(): void {
  const mask = currentWait()
  if (mask) {
    mask.cancel?.()
    // who hasn't seen yet that he waits has meant what he saw
    if (overlay.masks.length > 0 || performance.now() - mask.since > SHOWN_AFTER) return
    // but two quick presses don't leave the app
    if (dialogs.length === 0 && screens.length <= 1) return
  }
  // like a touch of the screen
  claims.touch()
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()
  // who leaves it knows what he is asked
  overlay.usedScreen = screen?.id
  if (dialog) (dialog.onBack ?? dialog.end)()
  else if (screen?.onBack) screen.onBack()
  else back()
}

/** More often than anybody presses the key while the app is busy. */
const SPARES = 10

/**
 * Makes a browser's back key press the app's. The app's screens are no history entries: it stays on the uppermost of some
 * spare ones. From wherever the key leads it goes up again, and coming back there is the press. An address that is typed into
 * the running app lies above until the next reload.
 */
export function listenForBackKey(): void {
  // A window that was restored comes up on the uppermost, and each one beneath would load the app anew: it starts on the lowest
  // that the browser has kept.
  const beneath = Math.min(history.state, history.length - 1 - (SPARES - history.state))
  // before the page has loaded, WebKit would give its loading up
  if (beneath > 0) addEventListener('load', () => setTimeout(() => history.go(-beneath)))
  else history.replaceState(0, '')
  // the key passes over entries that were laid without a tap, and would leave the app
  const lay = () => {
    for (let at = history.state ?? 0; at < SPARES; ) history.pushState(++at, '')
  }
  addEventListener('click', lay, true)
  addEventListener('popstate', () => {
    if (history.state === SPARES) pressBack()
    else if (history.state > 0) history.go(SPARES - history.state)
  })
}
