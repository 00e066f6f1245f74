import { correctCursorAfterTap, isTextSelectedByApp, selectText, type TextField } from './select-text'

/** The element that has the focus, or had it when the window lost the focus, for example during a phone call. */
let focusedElement: EventTarget | undefined

/** Stops the blur event of the focused field if only the window has lost the focus. */
function suppressWindowBlur(event: Event): void {
  const isStillActive = event.target === document.activeElement
  if (isStillActive) event.stopPropagation()
  else if (event.target === focusedElement) focusedElement = undefined
}

/** Stops the focus event of a field that gets the focus back together with the window. */
function suppressWindowFocus(event: Event): void {
  const isWindow = event.target === event.currentTarget
  if (isWindow) handleReturnToWindow()
  else if (event.target === focusedElement) event.stopPropagation()
  else focusedElement = event.target!
}

/** Called when the window gets the focus back. */
function handleReturnToWindow(): void {
  const element = focusedElement
  if (!element) return
  const hasKeptFocus = element === document.activeElement
  if (hasKeptFocus) correctCursorOnNextTap(element as TextField)
  else sendDelayedBlur(element)
}

/** Sends the blur events that `suppressWindowBlur` has stopped, because the element has lost the focus in the meantime. */
function sendDelayedBlur(element: EventTarget): void {
  focusedElement = undefined
  element.dispatchEvent(new FocusEvent('blur'))
  element.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

/**
 * Called when the user comes back to the app. To open the phone's keyboard again, they tap the field, but that moves the cursor or removes
 * the selection. This function corrects both after the tap.
 */
function correctCursorOnNextTap(field: TextField): void {
  const textBeforeTap = field.value
  const wasSelectedByApp = isTextSelectedByApp(field)

  const correctCursor = ({ target }: Event) => {
    const isTapOnUnchangedField = target === field && field.value === textBeforeTap
    if (!isTapOnUnchangedField) return

    // text that the user had selected, for example to copy it, isn't selected again
    if (wasSelectedByApp) selectText(field)
    else moveCursorFromStartToEnd(field)
  }
  addEventListener('pointerdown', correctCursor, { capture: true, once: true })
}

/** After a tap, browsers may put the cursor at the start of the text. Moves it to the end then, where the user wants to go on typing. */
function moveCursorFromStartToEnd(field: TextField): void {
  correctCursorAfterTap(field, () => {
    // also false for elements without text, such as a focused dialog
    const isCursorAtStart = field.selectionEnd === 0
    if (isCursorAtStart) field.setSelectionRange(field.value.length, field.value.length)
  })
}

/**
 * Keeps fields from noticing that the window has lost the focus, for example during a phone call. A blur event would mean that the user has
 * finished typing, but they continue after the call. A field that really loses the focus in the meantime gets the event later.
 */
export function ignoreWindowBlur(): void {
  for (const name of ['blur', 'focusout']) addEventListener(name, suppressWindowBlur, true)
  addEventListener('focus', suppressWindowFocus, true)
}
