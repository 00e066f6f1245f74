import { correctCursorAfterTap, isTextSelectedByApp, selectText, type TextField } from './select-text'

/** The element that counts as focused, even while the window has lost the focus. */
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
  if (isWindow) updateFocusedElement()
  else if (event.target === focusedElement) event.stopPropagation()
  else focusedElement = event.target!
}

/**
 * Called when the window gets the focus back. If the focused field has lost the focus in the meantime, the field now gets its blur event,
 * which `suppressWindowBlur` had stopped.
 */
function updateFocusedElement(): void {
  const field = focusedElement
  if (!field) return
  if (field === document.activeElement) {
    // the user will tap the field to open the phone's keyboard again
    correctCursorOnNextTap(field as TextField)
    return
  }
  focusedElement = undefined
  field.dispatchEvent(new FocusEvent('blur'))
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

/**
 * Corrects the cursor at the next tap on the field. After coming back to the app, users only tap to open the phone's keyboard again:
 * - If the tap puts the cursor at the start of the text, the cursor moves to the end.
 * - If `selectText` had selected the text, the text is selected again, so that the next input replaces it.
 * - If the user had selected the text, for example to copy it, it isn't selected again.
 */
function correctCursorOnNextTap(field: TextField): void {
  const textBeforeTap = field.value
  const wasSelectedByApp = isTextSelectedByApp(field)

  /** The browser moves the cursor only after this event. So `selectText` and `correctCursorAfterTap` wait for that, and then correct it. */
  const correctCursor = ({ target }: Event) => {
    const isTapOnUnchangedField = target === field && field.value === textBeforeTap
    if (!isTapOnUnchangedField) return

    if (wasSelectedByApp) {
      selectText(field)
      return
    }
    correctCursorAfterTap(field, () => {
      // the tap may put the cursor at the start, but the user wants to go on typing at the end
      const isCursorAtStart = field.selectionEnd === 0
      if (isCursorAtStart) field.setSelectionRange(textBeforeTap.length, textBeforeTap.length)
    })
  }
  addEventListener('pointerdown', correctCursor, { capture: true, once: true })
}

/**
 * Keeps fields from noticing that the window has lost the focus, for example during a phone call. A blur event would mean that the user has
 * finished typing, but they continue after the call. A field that really loses the focus in the meantime gets the event later.
 */
export function ignoreWindowBlur(): void {
  for (const name of ['blur', 'focusout']) addEventListener(name, suppressWindowBlur, true)
  addEventListener('focus', suppressWindowFocus, true)
}
