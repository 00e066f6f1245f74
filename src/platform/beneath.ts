import { overlay } from './overlay'

/** Elements that are blocked by a dialog over them. Icons are always hidden from screen readers, so they don't count. */
const HIDDEN_ELEMENTS = '[aria-hidden=true]:not(svg)'

/**
 * Marks everything beneath a dialog as hidden, for screen readers and for `guardBeneath`, since the dialog's backdrop only stops taps. The
 * field that receives scanned codes stays available. `inert` would be simpler, but Chrome 80 doesn't support it, and newer versions
 * recalculate the styles of the whole screen for it, twice for each line that is entered.
 */
function hideAllExcept(box: Element, field: Element | null): void {
  for (const part of box.children) {
    const holds = part.contains(field)
    if (!holds) part.setAttribute('aria-hidden', 'true')
    else if (part !== field) hideAllExcept(part, field)
  }
}

function open(screen: Element): void {
  for (const part of screen.querySelectorAll(HIDDEN_ELEMENTS)) part.removeAttribute('aria-hidden')
}

/** Blocks a screen, including elements that are added later, until the returned function is called. */
export function blockScreen(screen: Element): () => void {
  const shutAll = () => {
    open(screen)
    hideAllExcept(screen, screen.querySelector('[data-beneath]'))
  }
  const changes = new MutationObserver(shutAll)
  changes.observe(screen, { childList: true, subtree: true })
  shutAll()
  return () => {
    changes.disconnect()
    open(screen)
  }
}

/** Whether a loading mask blocks the click. Submitting a search stays possible, since the next code may arrive in the meantime. */
const isBlockedByMask = (pressed: Element) =>
  overlay.masks.length > 0 && pressed.closest('.screen, .host') && !pressed.closest('[type=submit]')

/** Stops clicks and focus events on blocked elements, before any field notices them. The Tab key leads into the dialog instead. */
export function guardBeneath(): void {
  const hold = (event: Event) => {
    const target = event.target as Element
    // the target of a focus event may be the window, which has no `closest`
    if (!target.closest?.(HIDDEN_ELEMENTS) && !(event.type === 'click' && isBlockedByMask(target))) return
    event.preventDefault()
    event.stopPropagation()
    const dialog = event.type === 'focus' && document.querySelector<HTMLElement>('.host:not([aria-hidden])')
    if (!dialog) return
    // don't focus a button, which a scanner's Enter would press, or a field, which would open the phone's keyboard
    dialog.tabIndex = -1
    dialog.focus()
  }
  for (const name of ['click', 'focus', 'blur']) addEventListener(name, hold, true)
}
