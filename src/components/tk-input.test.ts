// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import { settle, show } from '@/testing/show'
import TkInput from './TkInput.vue'

let field: HTMLTextAreaElement
let codes: string[]
let props: Record<string, unknown>

beforeEach(() => {
  codes = []
  const screen = show(TkInput, {
    modelValue: '',
    'onUpdate:modelValue': (text: string) => (props.modelValue = text),
    onConfirm(code: string) {
      codes.push(code)
      props.modelValue = ''
    },
  })
  props = screen.props
  field = screen.find<HTMLTextAreaElement>('textarea')[0]!
})

const key = async (name: string, init: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true, ...init })
  field.dispatchEvent(event)
  if (name.length === 1 && !event.defaultPrevented) await insert(name)
  await settle()
}
const insert = async (typed: string) => {
  field.value += typed
  field.dispatchEvent(new Event('input', { bubbles: true }))
  await settle()
}

test('a code that is typed key by key is confirmed once, even if Enter comes twice', async () => {
  // a tap doesn't open the phone's keyboard
  field.dispatchEvent(new Event('pointerdown'))
  expect(field.inputMode).toBe('none')
  for (const code of ['6901', '6902']) {
    for (const digit of code) await key(digit)
    await key('Enter')
    await key('Enter')
  }
  expect(codes).toEqual(['6901', '6902'])
  expect(field.value).toBe('')
  expect(document.activeElement).toBe(field)
})

test('a code that arrives at once with its line break is confirmed, and the beginning of the next code is kept', async () => {
  // some scanners also send a line break before each code
  await insert('\r\n6901\r\n')
  await insert('6902\n69')
  // the rest of the next code doesn't replace its start
  expect([field.selectionStart, field.selectionEnd]).toEqual([2, 2])
  await insert('03\n')
  expect(codes).toEqual(['6901', '6902', '6903'])
  expect([field.value, props.modelValue]).toEqual(['', ''])
})

test('keys that are sent with Alt are typed normally', async () => {
  for (const digit of 'A-1') await key(digit, { altKey: true })
  await key('Enter', { altKey: true })
  expect(codes).toEqual(['A-1'])
})

test('an Enter that completes a word in an input method confirms nothing', async () => {
  await insert('可乐')
  await key('Enter', { isComposing: true })
  expect(codes).toEqual([])
  await key('Enter')
  expect(codes).toEqual(['可乐'])
})
