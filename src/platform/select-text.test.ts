// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { selectText } from './select-text'

test('selected text stays selected when the browser moves the cursor after a tap, until the user types or taps elsewhere', () => {
  const field = document.body.appendChild(document.createElement('input'))
  field.value = '6901'
  const cursorAfter = (event: Event) => {
    field.setSelectionRange(2, 2)
    field.dispatchEvent(event)
    return field.selectionEnd
  }
  const set = () => new Event('selectionchange')
  const key = (key: string) => new KeyboardEvent('keydown', { key })
  for (const press of [key('B'), new Event('pointerdown'), new Event('beforeinput'), new Event('blur')]) {
    selectText(field)
    // a second tap while the phone's keyboard is opening
    field.dispatchEvent(new Event('pointerdown'))
    expect([set(), key('Shift'), set()].map(cursorAfter)).toEqual([4, 4, 4])
    ;(press.type === 'pointerdown' ? document.body : field).dispatchEvent(press)
    // some scanners' keys are inserted without an event, and the next key must not replace them
    expect([cursorAfter(set()), cursorAfter(key('7'))]).toEqual([2, 2])
  }
  selectText(field)
  expect(cursorAfter(key('B'))).toBe(4)
})
