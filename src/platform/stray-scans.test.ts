// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { overlay, toast } from './overlay'
import { watchStrayScans } from './stray-scans'

let now = 1000
/** Types into an element; tells whether the last key still does what it does there. */
function type(into: Element, code: string, pause: number): boolean {
  let works = true
  for (const key of [...code, 'Enter']) {
    now += pause
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: now })
    works = into.dispatchEvent(event)
  }
  return works
}

test('a code that no field takes is told, and presses no button; what a person types does', () => {
  watchStrayScans()
  const [button, field] = ['button', 'input'].map(name => document.body.appendChild(document.createElement(name)))
  expect(type(button!, '6901234', 8)).toBe(false)
  expect(overlay.toast).toBe('未录入6901234')
  toast('')
  expect(type(button!, '6901234', 400)).toBe(true)
  expect(type(button!, '', 8)).toBe(true)
  expect(type(field!, '6901234', 8)).toBe(true)
  expect(overlay.toast).toBe('')
})
