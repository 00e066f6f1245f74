// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { giveKeys, staysBeneath } from './own-keys'
import { watchStrayScans } from './stray-scans'

let now = 5000
let field: HTMLTextAreaElement
let codes: string[]
let figure: string
let stored: string[]
let isOpen: boolean

beforeAll(() => {
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  watchStrayScans()
  giveKeys({
    isOpen: () => isOpen,
    press(key) {
      if (key === 'enter') stored.push(figure)
      else figure = key === 'delete' ? figure.slice(0, -1) : figure + key
      return true
    },
    remember() {
      const before = figure
      return () => (figure = before)
    },
  })
  field = document.body.appendChild(document.createElement('textarea'))
  field.inputMode = 'none'
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') codes.push(field.value)
    if (key === 'Enter') field.value = ''
  })
})
beforeEach(() => {
  now += 5000
  codes = []
  stored = []
  figure = ''
  field.value = ''
  isOpen = true
})

const at = (event: Event) => Object.defineProperty(event, 'timeStamp', { value: now })

/** Types on the device's own keys, with so many milliseconds from one to the next; ⏎ is Enter, ← takes a key back. */
function type(text: string, pause: number): void {
  for (const sign of text) {
    now += pause
    const key = { '⏎': 'Enter', '←': 'Backspace' }[sign] ?? sign
    const typed = field.dispatchEvent(at(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))
    if (typed && key.length === 1) field.value += key
  }
}

test.each<[string, string, { stored?: string[]; codes?: string[]; figure?: string }]>([
  ['digits are a figure, and Enter confirms it', '120:12.4←5⏎', { stored: ['12.5'], figure: '12.5' }],
  ['so is a long amount', '120:12345.67', { figure: '12345.67' }],
  ['a scanned code goes on to its field', '10:6901⏎', { codes: ['6901'] }],
  ['without the digits before it', '150:12 100:6 10:901100000003⏎', { codes: ['6901100000003'], figure: '12' }],
  ['a slow scanner is one, too', '150:12 350:6 200:901100000003⏎', { codes: ['6901100000003'], figure: '12' }],
  ['a link may hang', '10:69011 600:0 60:0000003⏎', { codes: ['6901100000003'] }],
  ['a label is no figure', '10:A1⏎', { codes: ['A1'] }],
  ['the second half of a double press confirms nothing', '200:5⏎ 90:⏎', { stored: ['5'], figure: '5' }],
])('over an open popup %s', (_, typing, result) => {
  for (const part of typing.split(' ')) {
    const [pause, text] = part.split(':')
    type(text!, Number(pause))
  }
  expect({ stored, codes, figure }).toEqual({ stored: [], codes: [], figure: '', ...result })
  expect(field.value).toBe('')
})

test('what was typed while a popup was on its way is meant for it, unless it is old or a scan', () => {
  const open = (after: number) => {
    now += after
    isOpen = true
    field.value = staysBeneath(field.value)
  }
  isOpen = false
  type('1', 100)
  open(150)
  type('2⏎', 100)
  expect([stored, field.value]).toEqual([['12'], ''])

  figure = ''
  isOpen = false
  type('7', 400)
  open(3000)
  expect([figure, field.value]).toEqual(['', ''])

  for (const [first, second] of [
    ['69011', '00⏎'],
    ['69', '01100⏎'],
  ] as const) {
    isOpen = false
    type(first, 10)
    open(10)
    type(second, 10)
  }
  expect([codes, figure]).toEqual([['6901100', '6901100'], ''])
})

test('what comes through an input method, without keys, is told apart as well', () => {
  const insert = (data: string, name = 'beforeinput') => {
    now += 400
    const event = Object.assign(new Event(name, { bubbles: true, cancelable: true }), { data })
    field.dispatchEvent(at(event))
    if (!event.defaultPrevented) field.value += data
  }
  for (const text of '2。5') insert(text)
  expect([figure, field.value]).toEqual(['2.5', ''])
  insert('6901100000003\n')
  expect([figure, field.value, stored]).toEqual(['2.5', '6901100000003\n', []])
  field.value = ''
  insert('\n')
  expect(stored).toEqual(['2.5'])
  // the head of a code that was there before the popup
  field.value = staysBeneath('690110')
  for (const text of '0000003') insert(text)
  expect([figure, field.value]).toEqual(['2.5', '6901100000003'])
  field.value = ''
  now += 5000
  // a word that was composed stands in the field by then
  field.value = '12'
  insert('12', 'compositionend')
  expect([figure, field.value]).toEqual(['2.512', ''])
})
