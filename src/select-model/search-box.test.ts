// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { Component } from 'vue'
import SelectSearch from '@/lists/SelectSearch.vue'
import { ignoreWindowBlur } from '@/platform/window-blur'
import { show } from '@/testing/show'
import SearchBox from './SearchBox.vue'

ignoreWindowBlur()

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
