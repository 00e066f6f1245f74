// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { keepFields } from './keep-fields'
import { selectText } from './select-text'

test('a field hears nothing of a call, unless it has lost the focus meanwhile', () => {
  keepFields()
  const field = document.body.appendChild(document.createElement('input'))
  const heard: string[] = []
  for (const name of ['focus', 'blur', 'focusout']) field.addEventListener(name, () => heard.push(name))
  const tell = (name: string, ...targets: EventTarget[]) => {
    for (const target of targets) target.dispatchEvent(new FocusEvent(name))
  }
  const call = () => {
    tell('blur', field, window)
    tell('focus', window, field)
  }

  field.focus()
  field.value = '12'
  heard.length = 0
  call()
  expect(heard).toEqual([])

  // the phone has put its keyboard away, and he taps beside the figure to have it back
  const tap = (at: number) => {
    field.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    field.setSelectionRange(at, at)
    document.dispatchEvent(new Event('selectionchange'))
    return field.selectionStart
  }
  expect(tap(0)).toBe(2)
  field.dispatchEvent(new Event('beforeinput', { bubbles: true }))
  expect(tap(0)).toBe(0)

  // what was to be replaced still is, but not what he has selected himself, to copy it
  const selectedAfter = () => {
    call()
    tap(1)
    return [field.selectionStart, field.selectionEnd]
  }
  field.select()
  expect(selectedAfter()).toEqual([1, 1])
  field.dispatchEvent(new Event('beforeinput', { bubbles: true }))
  selectText(field)
  expect(selectedAfter()).toEqual([0, 2])
  field.dispatchEvent(new Event('beforeinput', { bubbles: true }))
  heard.length = 0

  // a browser tells nobody that a field loses the focus in a window without one
  tell('blur', field, window)
  const focused = vi.spyOn(document, 'activeElement', 'get').mockReturnValue(document.body)
  tell('focus', window)
  expect(heard).toEqual(['blur', 'focusout'])
  focused.mockRestore()
  tell('focus', field)
  expect(heard).toEqual(['blur', 'focusout', 'focus'])
})
