import { overlay } from './overlay'

/** An icon is hidden from screen readers wherever it stands. */
const BENEATH = '[aria-hidden=true]:not(svg)'

/**
 * Nobody can press, focus or read out what lies beneath a dialog, by whatever means: its shade stops nothing but fingers. Left out
 * is the field in which scanned codes go on arriving. `inert` would say that in fewer words, but Chrome 80 doesn't know it, and
 * later ones style the whole screen anew for it, twice for each line that is entered.
 */
function shut(box: Element, field: Element | null): void {
  for (const part of box.children) {
    const holds = part.contains(field)
    if (!holds) part.setAttribute('aria-hidden', 'true')
    else if (part !== field) shut(part, field)
  }
}

function open(screen: Element): void {
  for (const part of screen.querySelectorAll(BENEATH)) part.removeAttribute('aria-hidden')
}

/** Shuts a screen, and what comes there later, until the returned function is called. */
export function shutBeneath(screen: Element): () => void {
  const shutAll = () => {
    open(screen)
    shut(screen, screen.querySelector('[data-beneath]'))
  }
  const changes = new MutationObserver(shutAll)
  changes.observe(screen, { childList: true, subtree: true })
  shutAll()
  return () => {
    changes.disconnect()
    open(screen)
  }
}

/** A wait takes no press but on its own button, and the Enter of a search: the next code may come meanwhile. */
const isHeld = (pressed: Element) =>
  overlay.masks.length > 0 && pressed.closest('.screen, .host') && !pressed.closest('[type=submit]')

/** Keeps clicks and the focus from what lies beneath: the Tab key leads into the dialog instead, and no field learns of it. */
export function guardBeneath(): void {
  const hold = (event: Event) => {
    const target = event.target as Element
    // the window has the focus, too
    if (!target.closest?.(BENEATH) && !(event.type === 'click' && isHeld(target))) return
    event.preventDefault()
    event.stopPropagation()
    const dialog = event.type === 'focus' && document.querySelector<HTMLElement>('.host:not([aria-hidden])')
    if (!dialog) return
    // neither a button that a scanner's Enter would press, nor a field that the phone's keyboard would open for
    dialog.tabIndex = -1
    dialog.focus()
  }
  for (const name of ['click', 'focus', 'blur']) addEventListener(name, hold, true)
}
