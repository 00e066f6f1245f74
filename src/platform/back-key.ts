import { dialogs } from './dialogs'
import { back, currentScreen, screens } from './navigation'
import { overlay, SHOWN_AFTER } from './overlay'

/** The phone's back key: a wait is given up if it can be, then the topmost dialog takes it, then the screen's own back entry. */
export function pressBack(): void {
  const mask = overlay.masks[overlay.masks.length - 1]
  if (mask) {
    mask.cancel?.()
    // who hasn't seen yet that he waits has meant what he saw
    if (overlay.masks.length > 0 || performance.now() - mask.since > SHOWN_AFTER) return
    // but two quick presses don't leave the app
    if (dialogs.length === 0 && screens.length <= 1) return
  }
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()
  if (dialog) (dialog.onBack ?? dialog.end)()
  else if (screen?.onBack) screen.onBack()
  else back()
}

/**
 * Makes a browser's back key press the app's. The app's screens are no history entries; one spare entry lies over the
 * app's first, and is laid there again each time the key has taken it away. An address that is typed into the running app
 * only waits there for the next reload.
 */
export function listenForBackKey(): void {
  let typed = ''
  const spare = () => history.pushState('spare', '', typed)
  if (history.state !== 'spare') spare()
  addEventListener('popstate', () => {
    if (history.state === 'spare') {
      if (typed) history.replaceState('spare', '', typed)
      return
    }
    if (location.hash) {
      typed = location.hash
      history.back()
      return
    }
    spare()
    pressBack()
  })
}
