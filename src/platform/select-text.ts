/** So long after a tap a browser may still set the cursor, in milliseconds: phones do so when the tap is over. */
const SETTLED = 1000

export type TextField = HTMLInputElement | HTMLTextAreaElement

/** A scanner may be faster than the word that the cursor was set. */
const stays = ['selectionchange', 'keydown', 'beforeinput']
const ends = ['keydown', 'beforeinput', 'pointerdown', 'blur']

/** Puts the cursor right until the user types, or taps once the last tap has settled. */
export function hold(field: TextField, put: () => void): void {
  const end = (event?: Event) => {
    // a scanner presses it before a capital
    if ((event as KeyboardEvent | undefined)?.key === 'Shift') return
    clearTimeout(settled)
    // while the phone's keyboard is on its way, many tap once more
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

/** What was selected so last, and where. */
let selected: { field?: TextField; text?: string } = {}
/** Whether that still is, and nothing that the user has selected himself. */
export const isToBeReplaced = (field: TextField): boolean =>
  field === selected.field &&
  field.value === selected.text &&
  field.selectionStart === 0 &&
  field.selectionEnd === field.value.length

/**
 * Selects what stands in a field that the user comes to: what he types or scans takes its place. The cursor that the browser
 * sets where he has tapped doesn't count until he types, or taps again later.
 */
export function selectText(field: TextField): void {
  selected = { field, text: field.value }
  field.select()
  hold(field, () => {
    if (field.selectionStart !== 0 || field.selectionEnd !== field.value.length) field.select()
  })
}
