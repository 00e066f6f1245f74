/** How long after a tap the browser may still move the cursor, in milliseconds. Phones do so when the tap has ended. */
const SETTLED = 1000

export type TextField = HTMLInputElement | HTMLTextAreaElement

/** Events after which the cursor is corrected. A scanner may send its first key before the browser reports `selectionchange`. */
const stays = ['selectionchange', 'keydown', 'beforeinput']
const ends = ['keydown', 'beforeinput', 'pointerdown', 'blur']

/** Corrects the cursor until the user types or leaves the field, but no longer than a second after the last tap. */
export function hold(field: TextField, put: () => void): void {
  const end = (event?: Event) => {
    // scanners press Shift before a capital letter
    if ((event as KeyboardEvent | undefined)?.key === 'Shift') return
    clearTimeout(settled)
    // many users tap again while the phone's keyboard is opening
    if (event?.type === 'pointerdown' && event.target === field) settled = setTimeout(end, SETTLED)
    else {
      for (const name of stays) document.removeEventListener(name, put, true)
      for (const name of ends) document.removeEventListener(name, end, true)
    }
  }
  for (const name of stays) document.addEventListener(name, put, true)
  for (const name of ends) document.addEventListener(name, end, true)
  let settled = setTimeout(end, SETTLED)
}

/** The field that `selectText` was last called for, and its text at that time. */
let selected: { field?: TextField; text?: string } = {}
/** Whether the text of the field is still selected by `selectText`, and not by the user. */
export const isToBeReplaced = (field: TextField): boolean =>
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
  hold(field, () => {
    if (field.selectionStart !== 0 || field.selectionEnd !== field.value.length) field.select()
  })
}
