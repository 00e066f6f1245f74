// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest'
import { h } from 'vue'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { markScreenAsTouched } from '@/platform/scans'
import { MAX_KEY_PAUSE } from '@/platform/stray-scans'
import { ignoreWindowBlur } from '@/platform/window-blur'
import { settle, show } from '@/testing/show'
import ScanField from './ScanField.vue'

ignoreWindowBlur()

afterEach(async () => {
  markScreenAsTouched()
  // text that arrives sooner would be added to the last test's code
  await new Promise(resolve => setTimeout(resolve, MAX_KEY_PAUSE))
})

/** Simulates text that arrives through the phone's input method, without key events. */
const sendText = (field: Element, data: string, name = 'beforeinput') =>
  field.dispatchEvent(Object.assign(new Event(name, { bubbles: true, cancelable: true }), { data }))

test('a search field keeps its text until the next code replaces it or the user clears it', async () => {
  const codes: string[] = []
  let blurCount = 0
  const { element, find, props, tap } = show(ScanField, {
    ...{ label: '简码', isSearchField: true, opensPopups: true, isListening: true, modelValue: '' },
    'onUpdate:modelValue': (text: string) => (props.modelValue = text),
    onConfirm: (code: string) => codes.push(code),
    onBlur: () => blurCount++,
  })
  const field = () => find<HTMLTextAreaElement>('textarea')[0]!
  await settle()

  field().dispatchEvent(new Event('pointerdown'))
  expect([document.activeElement, field().inputMode]).toEqual([field(), 'text'])
  field().value = 'bg'
  field().dispatchEvent(new Event('input'))
  // a phone call takes the focus from the app's window, but not from the field
  field().dispatchEvent(new FocusEvent('blur'))
  await settle()
  expect([field().inputMode, field().selectionStart, blurCount]).toEqual(['text', 2, 0])
  // some scanners send Enter twice
  for (const value of [1000, 1099]) {
    field().dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown', { key: 'Enter' }), 'timeStamp', { value }))
  }
  await settle()
  expect([codes, props.modelValue, field().inputMode]).toEqual([['bg'], 'bg', 'none'])
  // a later Enter repeats the search
  field().dispatchEvent(
    Object.defineProperty(new KeyboardEvent('keydown', { key: 'Enter' }), 'timeStamp', { value: 2000 }),
  )
  expect(codes.splice(1)).toEqual(['bg'])

  // after a sheet has covered the list, the text is selected again, so the next code replaces it
  props.isListening = false
  await settle()
  expect(element.textContent).toContain('bg')
  props.isListening = true
  await settle()
  expect([field().value, field().selectionStart, field().selectionEnd]).toEqual(['bg', 0, 2])

  // if a dialog closes while a code is coming in, the end of the code doesn't replace its beginning
  const above = { component: {} } as Dialog
  dialogs.push(above)
  await settle()
  for (const text of '69011') sendText(field(), text)
  dialogs.pop()
  await settle()
  expect([field().value, field().selectionStart]).toEqual(['69011', 5])
  // once the field has lost the focus, its code counts as complete: not every scanner sends Enter
  field().blur()
  await settle()
  expect([field().selectionStart, field().selectionEnd]).toEqual([0, 5])
  sendText(field(), '\n')
  await tap('清除')
  expect(props.modelValue).toBe('')
})

test('text that arrives without key events goes to the popup above the field', async () => {
  const { find } = show(ScanField, { label: '条码', isListening: true })
  let figure = ''
  const keypad = { press: (key: string) => (figure += key), createUndoAction: () => () => {} }
  dialogs.push({ component: {}, keypad } as unknown as Dialog)
  for (const name of ['beforeinput', 'compositionend']) sendText(find('textarea')[0]!, '7', name)
  dialogs.pop()
  expect(figure).toBe('77')
})

test('a tap on a button keeps the start of a code, a tap into a text field discards it', async () => {
  const { find } = show(() => [
    h(ScanField, { label: '条码', isListening: true, opensPopups: true }),
    h('button'),
    h('input'),
  ])
  await settle()
  const field = find<HTMLTextAreaElement>('textarea')[0]!
  const typeStartOfCode = () => {
    for (const digit of '69011') sendText(field, digit)
    field.value = '69011'
    field.dispatchEvent(new Event('input'))
  }
  const leave = async (selector: string) => {
    typeStartOfCode()
    find(selector)[0]!.focus()
    await settle()
    // the rest of the code is added at the cursor
    return [field.value.slice(0, field.selectionStart), document.activeElement === field]
  }
  expect([await leave('button'), await leave('input')]).toEqual([
    ['69011', true],
    ['', false],
  ])
  // after a text in a popup, such as a remark, the next code arrives here again
  dialogs.push({ component: {} } as Dialog)
  await settle()
  expect(await leave('button')).toEqual(['69011', true])
  typeStartOfCode()
  dialogs.pop()
  await settle()
  expect(field.value).toBe('69011')
})

test('a code that the camera has scanned is replaced by the next one', async () => {
  let scanField!: { fillInCode(code: string): Promise<void> }
  const ref = (exposed: unknown) => (scanField = exposed as typeof scanField)
  const { find } = show(ScanField, { label: '条码', isListening: true, isSearchField: true, ref })
  await settle()
  const field = find<HTMLTextAreaElement>('textarea')[0]!
  field.setSelectionRange(0, 0)
  await scanField.fillInCode('69011')
  expect([field.value, field.selectionStart, field.selectionEnd]).toEqual(['69011', 0, 5])
})

test('the last code of a pasted list is confirmed like the others', () => {
  const codes: string[] = []
  const onConfirm = (code: string) => codes.push(code)
  const { find } = show(ScanField, { label: '条码', isListening: true, onConfirm })
  const clipboardData = { getData: () => '6901100000003\r\n6901100000010' }
  find('textarea')[0]!.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  expect(codes).toEqual(['6901100000003', '6901100000010'])
})
