/** How long after a tap the browser may still move the cursor, in milliseconds. Phones move it when the tap has ended. */
const TAP_SETTLE_TIME = 1000

export type TextField = HTMLInputElement | HTMLTextAreaElement

/**
 * Events after which the cursor is corrected. Key events are included because a scanner's first key may arrive before `selectionchange`,
 * while the cursor is still in the wrong place.
 */
const cursorEvents = ['selectionchange', 'keydown', 'beforeinput']
const endingEvents = ['keydown', 'beforeinput', 'pointerdown', 'blur']

/**
 * Calls `correct` whenever the browser moves the cursor, which it may do several times after a tap. Ends when the user types, taps
 * elsewhere or leaves the field, and at the latest a second after the last tap.
 */
export function correctCursorAfterTap(field: TextField, correct: () => void): void {
  let timer = setTimeout(stopCorrecting, TAP_SETTLE_TIME)
  for (const name of cursorEvents) document.addEventListener(name, correct, true)
  for (const name of endingEvents) document.addEventListener(name, stopOrWaitLonger, true)

  function stopCorrecting(): void {
    clearTimeout(timer)
    for (const name of cursorEvents) document.removeEventListener(name, correct, true)
    for (const name of endingEvents) document.removeEventListener(name, stopOrWaitLonger, true)
  }

  /** Called when the user types, taps or leaves the field. Another tap on the field prolongs the corrections, anything else stops them. */
  function stopOrWaitLonger(event: Event): void {
    // ignore Shift: scanners press it before a code that starts with a capital letter
    const isShift = (event as KeyboardEvent).key === 'Shift'
    if (isShift) return

    const isTappedAgain = event.type === 'pointerdown' && event.target === field
    if (!isTappedAgain) {
      stopCorrecting()
      return
    }
    // many users tap again while the phone's keyboard is opening, so wait for another second
    clearTimeout(timer)
    timer = setTimeout(stopCorrecting, TAP_SETTLE_TIME)
  }
}

const isWholeTextSelected = ({ selectionStart, selectionEnd, value }: TextField) =>
  selectionStart === 0 && selectionEnd === value.length

/** The field that `selectText` was last called for, and its text at that time. */
let lastSelection: { field?: TextField; text?: string } = {}
/** Whether the text of the field is still selected because of `selectText`, and not because the user has selected it. */
export const isTextSelectedByApp = (field: TextField): boolean =>
  field === lastSelection.field && field.value === lastSelection.text && isWholeTextSelected(field)

/**
 * Selects the text of a field, so that the next input replaces it. If the user has just tapped the field, the browser may still move the
 * cursor to that spot. So for up to a second, the text is selected again whenever the cursor moves.
 */
export function selectText(field: TextField): void {
  // lets `isTextSelectedByApp` recognize this selection
  lastSelection = { field, text: field.value }
  field.select()
  correctCursorAfterTap(field, () => {
    if (!isWholeTextSelected(field)) field.select()
  })
}
