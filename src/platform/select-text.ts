/** So long after the focus a browser may still set the cursor, in milliseconds: phones do so when the tap is over. */
const SETTLED = 1000

/**
 * Selects what stands in a field that the user comes to: what he types or scans takes its place. The cursor that the browser sets
 * where he has tapped doesn't count until he presses something once more.
 */
export function selectText(field: HTMLInputElement | HTMLTextAreaElement): void {
  const stay = () => {
    if (field.selectionStart === field.selectionEnd) field.select()
  }
  const presses = ['pointerdown', 'keydown', 'beforeinput', 'blur']
  const end = () => {
    document.removeEventListener('selectionchange', stay)
    for (const press of presses) field.removeEventListener(press, end)
  }
  field.select()
  document.addEventListener('selectionchange', stay)
  for (const press of presses) field.addEventListener(press, end)
  setTimeout(end, SETTLED)
}
