/** How long after a tap the browser may still move the cursor, in milliseconds. Phones do so when the tap has ended. */
const TAP_SETTLE_TIME = 1000

export type TextField = HTMLInputElement | HTMLTextAreaElement

/** Events after which the cursor is corrected. A scanner may send its first key before the browser reports `selectionchange`. */
const correctingEvents = ['selectionchange', 'keydown', 'beforeinput']
const endingEvents = ['keydown', 'beforeinput', 'pointerdown', 'blur']

/** Corrects the cursor until the user types or leaves the field, but no longer than a second after the last tap. */
export function holdCursor(field: TextField, put: () => void): void {
  const end = (event?: Event) => {
    // scanners press Shift before a capital letter
    if ((event as KeyboardEvent | undefined)?.key === 'Shift') return
    clearTimeout(settled)
    // many users tap again while the phone's keyboard is opening
    if (event?.type === 'pointerdown' && event.target === field) settled = setTimeout(end, TAP_SETTLE_TIME)
    else {
      for (const name of correctingEvents) document.removeEventListener(name, put, true)
      for (const name of endingEvents) document.removeEventListener(name, end, true)
    }
  }
  for (const name of correctingEvents) document.addEventListener(name, put, true)
  for (const name of endingEvents) document.addEventListener(name, end, true)
  let settled = setTimeout(end, TAP_SETTLE_TIME)
}

/** The field that `selectText` was last called for, and its text at that time. */
let selected: { field?: TextField; text?: string } = {}
/** Whether the text of the field is still selected by `selectText`, and not by the user. */
export const isStillSelected = (field: TextField): boolean =>
  field === selected.field &&
  field.value === selected.text &&
  field.selectionStart === 0 &&
  field.selectionEnd === field.value.length

/**
 * Selects the text of a field that the user goes to, so that the next input replaces it. The browser would then put the cursor where the
 * user has tapped, so the selection is restored for a moment.
 */
export function selectText(field: TextField): void {
  selected = { field, text: field.value }
  field.select()
  holdCursor(field, () => {
    if (field.selectionStart !== 0 || field.selectionEnd !== field.value.length) field.select()
  })
}
