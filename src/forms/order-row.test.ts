// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { overlay } from '@/platform/overlay'
import { settle, show } from '@/testing/show'
import DkOrderRow from './DkOrderRow.vue'

test.each<
  [
    string,
    { type?: 'num'; isCode?: boolean; isPhone?: boolean; maxLength?: number; pValue?: string },
    string,
    string,
    string,
    boolean,
  ]
>([
  ['trims a code pasted from a table', { isCode: true }, 'insertFromPaste', '\t６９０１ 1\u00a0', '6901 1', false],
  ['joins a pasted barcode’s digits', { isCode: true }, 'insertFromPaste', '6 901234 567892', '6901234567892', false],
  [
    'removes spaces before it cuts a pasted code to the maximum length',
    { isCode: true, maxLength: 15 },
    'insertFromPaste',
    ' 6901 1000 0002 7',
    '6901100000027',
    false,
  ],
  [
    'cuts a pasted code that is too long',
    { isCode: true, maxLength: 12 },
    'insertFromPaste',
    ' 6901 1000 0002 7',
    '690110000002',
    false,
  ],
  ['rejects pasted text with two numbers', { type: 'num', pValue: '5' }, 'insertFromPaste', '55元3个', '5', false],
  [
    'removes the percent sign of a pasted number',
    { type: 'num', maxLength: 3 },
    'insertFromPaste',
    ' 100 %',
    '100',
    false,
  ],
  ['treats a line break after a pasted code as Enter', { isCode: true }, 'insertFromPaste', ' 6901 \r\n', '6901', true],
  ['keeps a space while the user types a code', { isCode: true }, 'insertText', 'A ', 'A ', false],
  ['leaves pasted text unchanged', {}, 'insertFromPaste', ' （急）', ' （急）', false],
  ['joins the lines of a pasted message', {}, 'insertFromPaste', '可乐 3\r\n5升水', '可乐 3 5升水', false],
  ['treats a line break within the old text as Enter', { pValue: '可乐' }, 'insertText', '可\n乐', '可乐', true],
  [
    'removes +86, spaces and dashes from a telephone number that was copied from the contacts',
    { isPhone: true, maxLength: 12 },
    'insertText',
    '\u202d+86 138-0013 8000\u202c',
    '13800138000',
    false,
  ],
  [
    'replaces the old telephone number with one that is pasted next to it',
    { isPhone: true, maxLength: 12, pValue: '13700137000' },
    'insertFromPaste',
    '13700137000138 0013 8000',
    '13800138000',
    false,
  ],
  [
    'ignores a code that is scanned into a field with a telephone number',
    { isPhone: true, maxLength: 12, pValue: '13700137000' },
    'insertText',
    '1370013700069012341',
    '13700137000',
    false,
  ],
  [
    'rejects a telephone number that is pasted with a name',
    { isPhone: true, maxLength: 12 },
    'insertFromPaste',
    '王小明13800138000',
    '',
    false,
  ],
])('a form row %s', async (_, kind, inputType, typed, expected, ends) => {
  overlay.toast = ''
  const heard: unknown[] = []
  const props = { 'onUpdate:pValue': (text: unknown) => heard.push(text), onEnter: () => heard.push('enter') }
  const { find } = show(DkOrderRow, { type: 'ipt', ...kind, ...props })
  const field = find<HTMLInputElement>('textarea, input')[0]!
  const data = typed.slice(field.value.length)
  field.dispatchEvent(new InputEvent('beforeinput', { inputType, data }))
  // browsers cut a pasted text to the maximum length
  field.value = field.maxLength > 0 ? typed.slice(0, field.maxLength) : typed
  field.dispatchEvent(new InputEvent('input', { inputType }))
  await settle()
  const isNew = expected !== '' && (!kind.isPhone || expected !== kind.pValue)
  expect([field.value, ...heard]).toEqual([expected, ...(isNew ? [expected] : []), ...(ends ? ['enter'] : [])])
  const isRejectedPaste = kind.isPhone && inputType === 'insertFromPaste' && !isNew
  if (isRejectedPaste) expect(overlay.toast).toBe(`未录入${typed}`)
})
