// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { selectText } from './select-text'

test('what is selected stays so when the browser sets the cursor after the tap, until the user types or taps once more', () => {
  const field = document.body.appendChild(document.createElement('input'))
  field.value = '6901'
  const cursorAfter = (event: string) => {
    field.setSelectionRange(2, 2)
    field.dispatchEvent(new Event(event))
    return field.selectionEnd
  }
  for (const press of ['pointerdown', 'beforeinput', 'blur']) {
    selectText(field)
    expect(['selectionchange', 'keydown', 'selectionchange'].map(cursorAfter)).toEqual([4, 4, 4])
    field.dispatchEvent(new Event(press))
    expect(cursorAfter('selectionchange')).toBe(2)
  }
})
