// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { Component } from 'vue'
import SelectSearch from '@/lists/SelectSearch.vue'
import SearchBox from '@/select-model/SearchBox.vue'
import { show } from '@/testing/show'
import { selectText } from './select-text'
import { ignoreWindowBlur } from './window-blur'

ignoreWindowBlur()

test('a field gets no focus events during a phone call, unless it loses the focus to another element in the meantime', () => {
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

  // the phone has hidden its keyboard, and the user taps beside the number to open it again
  const tap = (at: number) => {
    field.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    field.setSelectionRange(at, at)
    document.dispatchEvent(new Event('selectionchange'))
    return field.selectionStart
  }
  expect(tap(0)).toBe(2)
  field.dispatchEvent(new Event('beforeinput', { bubbles: true }))
  expect(tap(0)).toBe(0)

  // text that was selected to be replaced is selected again, but not text that the user has selected to copy it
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

  // browsers send no event if a field loses the focus while the window doesn't have the focus
  tell('blur', field, window)
  const focused = vi.spyOn(document, 'activeElement', 'get').mockReturnValue(document.body)
  tell('focus', window)
  expect(heard).toEqual(['blur', 'focusout'])
  focused.mockRestore()
  tell('focus', field)
  expect(heard).toEqual(['blur', 'focusout', 'focus'])
})

test.each<[string, Component]>([
  ['a list', SelectSearch],
  ['a picker', SearchBox],
])('after a visit to another app, a tap into the search field of %s selects the old text', (_, search) => {
  const { find } = show(search, { modelValue: '可乐', pValue: '可乐', placeholder: '' })
  const field = find<HTMLInputElement>('input')[0]!
  field.focus()
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  field.form?.dispatchEvent(new Event('submit', { cancelable: true }))
  for (const name of ['blur', 'focus']) window.dispatchEvent(new FocusEvent(name))
  field.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  field.setSelectionRange(1, 1)
  document.dispatchEvent(new Event('selectionchange'))
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 2])
})
