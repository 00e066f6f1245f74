import { hold, isToBeReplaced, selectText, type TextField } from './select-text'

/** The element that still counts as focused while the window has lost the focus. */
let holder: EventTarget | undefined

function leave(event: Event): void {
  if (event.target === document.activeElement) event.stopPropagation()
  else if (event.target === holder) holder = undefined
}

function come(event: Event): void {
  if (event.target === event.currentTarget) comeBack()
  else if (event.target === holder) event.stopPropagation()
  else holder = event.target!
}

/** Called when the window has the focus again. */
function comeBack(): void {
  const field = holder
  if (!field) return
  if (field === document.activeElement) {
    goOn(field as TextField)
    return
  }
  holder = undefined
  field.dispatchEvent(new FocusEvent('blur'))
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

/**
 * Keeps the cursor or selection of a field when the user taps it after coming back to the app. That tap only opens the phone's keyboard
 * again, and must not move the cursor to the start of the text. Text that was selected to be replaced by the next input is selected again,
 * but not text that the user selected themselves, for example to copy it.
 */
function goOn(field: TextField): void {
  const { value } = field
  const isMarked = isToBeReplaced(field)
  const tap = ({ target }: Event) => {
    if (target !== field || field.value !== value) return
    if (isMarked) return selectText(field)
    hold(field, () => {
      if (field.selectionEnd === 0) field.setSelectionRange(value.length, value.length)
    })
  }
  addEventListener('pointerdown', tap, { capture: true, once: true })
}

/**
 * Hides from all fields that the window loses and regains the focus, for example during a phone call: the user goes on typing afterwards.
 * If something else has taken the focus from the field in the meantime, the field gets its blur event when the user is back.
 */
export function keepFields(): void {
  for (const name of ['blur', 'focusout']) addEventListener(name, leave, true)
  addEventListener('focus', come, true)
}
