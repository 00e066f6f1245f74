import { holdCursor, isStillSelected, selectText, type TextField } from './select-text'

/** The element that counts as focused, even while the window has lost the focus. */
let focusedElement: EventTarget | undefined

function handleBlur(event: Event): void {
  if (event.target === document.activeElement) event.stopPropagation()
  else if (event.target === focusedElement) focusedElement = undefined
}

function handleFocus(event: Event): void {
  if (event.target === event.currentTarget) handleWindowFocus()
  else if (event.target === focusedElement) event.stopPropagation()
  else focusedElement = event.target!
}

/** Called when the window has the focus again. */
function handleWindowFocus(): void {
  const field = focusedElement
  if (!field) return
  if (field === document.activeElement) {
    keepSelectionOnTap(field as TextField)
    return
  }
  focusedElement = undefined
  field.dispatchEvent(new FocusEvent('blur'))
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

/**
 * Keeps the cursor or selection of a field when the user taps it after coming back to the app. That tap only opens the phone's keyboard
 * again, and must not move the cursor to the start of the text. Text that was selected to be replaced by the next input is selected again,
 * but not text that the user selected themselves, for example to copy it.
 */
function keepSelectionOnTap(field: TextField): void {
  const { value } = field
  const isMarked = isStillSelected(field)
  const tap = ({ target }: Event) => {
    if (target !== field || field.value !== value) return
    if (isMarked) return selectText(field)
    holdCursor(field, () => {
      if (field.selectionEnd === 0) field.setSelectionRange(value.length, value.length)
    })
  }
  addEventListener('pointerdown', tap, { capture: true, once: true })
}

/**
 * Hides from all fields that the window loses and regains the focus, for example during a phone call: the user goes on typing afterwards.
 * If something else has taken the focus from the field in the meantime, the field gets its blur event when the user is back.
 */
export function ignoreWindowBlur(): void {
  for (const name of ['blur', 'focusout']) addEventListener(name, handleBlur, true)
  addEventListener('focus', handleFocus, true)
}
