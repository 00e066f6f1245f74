// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest'
import { type App, createApp, h, nextTick } from 'vue'
import DkOrderRow from './DkOrderRow.vue'

let app: App
afterEach(() => app.unmount())

test.each([
  ['a code that is copied out of a table', true, 'insertFromPaste', '\t６９０１ 1\u00a0', '6901 1', false],
  ['one with the end of its line', true, 'insertFromPaste', ' 6901 \r\n', '6901', true],
  ['a code that is being typed', true, 'insertText', 'A ', 'A ', false],
  ['a pasted remark', false, 'insertFromPaste', ' （急）', ' （急）', false],
])('%s', async (_, code, inputType, typed, expected, ends) => {
  const heard: unknown[] = []
  const props = { 'onUpdate:pValue': (text: unknown) => heard.push(text), onEnter: () => heard.push('enter') }
  app = createApp(() => h(DkOrderRow, { type: 'ipt', code, ...props }))
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)
  const field = root.querySelector('textarea')!
  field.value = typed
  field.dispatchEvent(new InputEvent('input', { inputType }))
  await nextTick()
  expect([field.value, ...heard]).toEqual([expected, expected, ...(ends ? ['enter'] : [])])
})
