import { dialogs } from './dialogs'
import { back, currentScreen } from './navigation'
import { overlay } from './overlay'

/** The phone's back key: a mask swallows it, then the topmost dialog takes it, then the screen's own back entry. */
export function pressBack(): void {
  if (overlay.masks.length > 0) return
  const dialog = dialogs[dialogs.length - 1]
  const screen = currentScreen()
  if (dialog) (dialog.onBack ?? dialog.end)()
  else if (screen?.onBack) screen.onBack()
  else back()
}
