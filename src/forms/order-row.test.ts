// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest'
import { type App, createApp, h, nextTick } from 'vue'
import DkOrderRow from './DkOrderRow.vue'

let app: App
afterEach(() => app.unmount())

test.each<
  [
    string,
    { type?: 'num'; code?: boolean; phone?: boolean; max?: number; pValue?: string },
    string,
    string,
    string,
    boolean,
  ]
>([
  ['a code that is copied out of a table', { code: true }, 'insertFromPaste', '\t６９０１ 1\u00a0', '6901 1', false],
  ['a barcode as it is printed', { code: true }, 'insertFromPaste', '6 901234 567892', '6901234567892', false],
  [
    'one that only its blanks make too long',
    { code: true, max: 15 },
    'insertFromPaste',
    ' 6901 1000 0002 7',
    '6901100000027',
    false,
  ],
  ['two figures, which it doesn’t take', { type: 'num', pValue: '5' }, 'insertFromPaste', '55元3个', '5', false],
  ['a share with its sign', { type: 'num', max: 3 }, 'insertFromPaste', ' 100 %', '100', false],
  ['one with the end of its line', { code: true }, 'insertFromPaste', ' 6901 \r\n', '6901', true],
  ['a code that is being typed', { code: true }, 'insertText', 'A ', 'A ', false],
  ['a pasted remark', {}, 'insertFromPaste', ' （急）', ' （急）', false],
  ['a pasted message', {}, 'insertFromPaste', '可乐 3\r\n5升水', '可乐 3 5升水', false],
  ['an Enter that came as a line break', { pValue: '可乐' }, 'insertText', '可\n乐', '可乐', true],
  [
    'a number out of the contacts',
    { phone: true, max: 12 },
    'insertText',
    '\u202d+86 138-0013 8000\u202c',
    '13800138000',
    false,
  ],
  [
    'a number that is pasted beside the old one',
    { phone: true, max: 12, pValue: '13700137000' },
    'insertFromPaste',
    '13700137000138 0013 8000',
    '13800138000',
    false,
  ],
  [
    'a code that is scanned beside a number',
    { phone: true, max: 12, pValue: '13700137000' },
    'insertText',
    '1370013700069012341',
    '13700137000',
    false,
  ],
  ['a number with a name', { phone: true, max: 12 }, 'insertFromPaste', '王小明13800138000', '', false],
])('%s', async (_, kind, inputType, typed, expected, ends) => {
  const heard: unknown[] = []
  const props = { 'onUpdate:pValue': (text: unknown) => heard.push(text), onEnter: () => heard.push('enter') }
  app = createApp(() => h(DkOrderRow, { type: 'ipt', ...kind, ...props }))
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)
  const field = root.querySelector<HTMLInputElement>('textarea, input')!
  const data = typed.slice(field.value.length)
  field.dispatchEvent(new InputEvent('beforeinput', { inputType, data }))
  field.value = typed
  field.dispatchEvent(new InputEvent('input', { inputType }))
  await nextTick()
  const isNew = expected !== '' && (!kind.phone || expected !== kind.pValue)
  expect([field.value, ...heard]).toEqual([expected, ...(isNew ? [expected] : []), ...(ends ? ['enter'] : [])])
})
