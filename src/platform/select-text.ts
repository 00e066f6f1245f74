/** So long after the focus a browser may still set the cursor, in milliseconds: phones do so when the tap is over. */
const SETTLED = 1000

/** A scanner may be faster than the word that the cursor was set. */
const stays = ['selectionchange', 'keydown', 'beforeinput']
const ends = ['keydown', 'beforeinput', 'pointerdown', 'blur']

/**
 * Selects what stands in a field that the user comes to: what he types or scans takes its place. The cursor that the browser
 * sets where he has tapped doesn't count until he types, or taps once more.
 */
export function selectText(field: HTMLInputElement | HTMLTextAreaElement): void {
  const stay = () => {
    if (field.selectionStart === field.selectionEnd) field.select()
  }
  const end = (event?: Event) => {
    // a scanner presses it before a capital
    if ((event as KeyboardEvent | undefined)?.key === 'Shift') return
    for (const name of stays) document.removeEventListener(name, stay, true)
    for (const name of ends) document.removeEventListener(name, end, true)
  }
  field.select()
  for (const name of stays) document.addEventListener(name, stay, true)
  for (const name of ends) document.addEventListener(name, end, true)
  setTimeout(end, SETTLED)
}
