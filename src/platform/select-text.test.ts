// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { selectText } from './select-text'

test('what is selected stays so when the browser sets the cursor after the tap, until the user presses something', () => {
  const field = document.body.appendChild(document.createElement('input'))
  field.value = '6901'
  const setCursor = () => {
    field.setSelectionRange(2, 2)
    document.dispatchEvent(new Event('selectionchange'))
    return field.selectionEnd
  }
  for (const press of ['pointerdown', 'keydown', 'beforeinput', 'blur']) {
    selectText(field)
    expect([setCursor(), setCursor()]).toEqual([4, 4])
    field.dispatchEvent(new Event(press))
    expect(setCursor()).toBe(2)
  }
})
