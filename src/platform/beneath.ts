import { overlay } from './overlay'

/** Matches elements that are blocked by a dialog. Icons are excluded, because they are always hidden from screen readers. */
const BLOCKED_BY_DIALOG = '[aria-hidden=true]:not(svg)'

/**
 * Blocks everything in the container except `field`, if there is one. Screen readers skip elements with `aria-hidden`, and
 * `stopEventIfBlocked` keeps the focus away from them.
 */
function blockContentExcept(container: Element, field: Element | null): void {
  for (const element of container.children) {
    if (element === field) continue
    // `inert` would be simpler, but Chrome 80 doesn't support it. Newer versions recalculate the styles of the whole screen for it, twice
    // for each line that is entered.
    if (!element.contains(field)) element.setAttribute('aria-hidden', 'true')
    else blockContentExcept(element, field)
  }
}

function unblockContent(screen: Element): void {
  for (const part of screen.querySelectorAll(BLOCKED_BY_DIALOG)) part.removeAttribute('aria-hidden')
}

/** Blocks a screen beneath a dialog, except the field for scanned codes. Returns a function that unblocks the screen. */
export function blockScreen(screen: Element): () => void {
  const blockContent = () => {
    unblockContent(screen)
    const scanField = screen.querySelector('[data-opens-popups]')
    blockContentExcept(screen, scanField)
  }
  // also block elements that are added later
  const changes = new MutationObserver(blockContent)
  changes.observe(screen, { childList: true, subtree: true })
  blockContent()
  return () => {
    changes.disconnect()
    unblockContent(screen)
  }
}

/** Whether a spinner blocks the click. Searches can still be submitted, because a scanner may send the next code in the meantime. */
const isBlockedBySpinner = (pressed: Element) =>
  overlay.spinners.length > 0 && pressed.closest('.screen, .host') && !pressed.closest('[type=submit]')

/** Stops clicks on blocked elements, and keeps the focus away from them: the Tab key moves the focus into the dialog instead. */
export function stopEventsOnBlockedElements(): void {
  for (const name of ['click', 'focus', 'blur']) addEventListener(name, stopEventIfBlocked, true)
}

/** Stops an event on an element beneath a dialog, and a click beneath a spinner. */
function stopEventIfBlocked(event: Event): void {
  const target = event.target as Element
  // the target of a focus event may be the window, which has no `closest`
  const isBlockedByDialog = target.closest?.(BLOCKED_BY_DIALOG)
  // a spinner leaves the focus in the scan field, because a scanner may send the next code in the meantime
  const isClickBlocked = event.type === 'click' && isBlockedBySpinner(target)
  if (!isBlockedByDialog && !isClickBlocked) return

  event.preventDefault()
  event.stopPropagation()
  if (event.type === 'focus') focusTopDialog()
}

/** Focuses the dialog itself: a scanner's Enter would press a focused button, and a focused field would open the phone's keyboard. */
function focusTopDialog(): void {
  const dialog = document.querySelector<HTMLElement>('.host:not([aria-hidden])')
  if (!dialog) return
  dialog.tabIndex = -1
  dialog.focus()
}
