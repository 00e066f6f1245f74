// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { type Dialog, dialogs } from './dialogs'
import { overlay, showSpinner } from './overlay'
import {
  handleTextWithoutKeyEvents,
  isReceivingScannedCode,
  sendRecentNumberToPopupOrScan,
  waitForTypingPause,
} from './own-keys'
import { watchForScansOutsideFields } from './stray-scans'

let now = 5000
let field: HTMLTextAreaElement
let codes: string[]
let figure: string
let stored: string[]

const popup = {
  component: {},
  keypad: {
    hasFocusedField: true,
    press(key: string) {
      if (key === 'enter') stored.push(figure)
      figure = key === 'enter' ? '' : key === 'delete' ? figure.slice(0, -1) : figure + key
    },
    createUndoAction() {
      const before = figure
      return () => (figure = before)
    },
  },
} as unknown as Dialog
const question = { component: {} } as Dialog

beforeAll(() => {
  performance.now = () => now
  watchForScansOutsideFields()
  field = document.body.appendChild(document.createElement('textarea'))
  field.inputMode = 'none'
  field.dataset.opensPopups = 'true'
  field.addEventListener('beforeinput', handleTextWithoutKeyEvents)
  field.addEventListener('compositionend', handleTextWithoutKeyEvents)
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
  dialogs.splice(0, dialogs.length, popup)
  touch()
})

/** The user touches the screen, and so looks at it. */
const touch = () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
/** Does what the scan field does when a dialog opens or closes over it. */
function changed(): void {
  if (isReceivingScannedCode()) return
  sendRecentNumberToPopupOrScan(field.value)
  field.value = ''
}

const at = (event: Event) => Object.defineProperty(event, 'timeStamp', { value: now })

/** Presses a key `pause` milliseconds after the last one. ⏎ is Enter, and ← is Backspace. */
function press(sign: string, pause: number, more: KeyboardEventInit = {}): void {
  now += pause
  const key = { '⏎': 'Enter', '←': 'Backspace' }[sign] ?? sign
  const typed = field.dispatchEvent(at(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })))
  if (typed && key.length === 1 && !more.ctrlKey) insert(key)
}

/** Sends the event for text that a key or an input method is about to write. */
function insert(data: string, name = 'beforeinput'): void {
  const event = Object.assign(new Event(name, { bubbles: true, cancelable: true }), { data })
  field.dispatchEvent(at(event))
  if (name === 'beforeinput' && !event.defaultPrevented) field.value += data
}

/** Types a text such as "150:12 10:6901". The number before each colon is the pause before each key, in milliseconds. */
function type(typing: string): void {
  for (const part of typing.split(' ')) {
    const [pause, text] = part.split(':')
    for (const sign of text!) press(sign, Number(pause))
  }
}

test.each<[string, string, { stored?: string[]; codes?: string[]; figure?: string }]>([
  ['typed digits are a number, and Enter confirms it', '120:12.4←5⏎', { stored: ['12.5'] }],
  ['a long amount is a number', '120:12345.67', { figure: '12345.67' }],
  ['an amount with commas is a number', '120:1,234,567.89', { figure: '1234567.89' }],
  ['quickly typed digits are a number', '100:1234567', { figure: '1234567' }],
  ['digits are a number if some were deleted in between', '130:12←23←3456', { figure: '123456' }],
  ['numbers that are confirmed in quick succession are all stored', '90:3⏎4⏎5⏎', { stored: ['3', '4', '5'] }],
  ['a double press of Enter stores only one number', '200:5⏎ 90:⏎', { stored: ['5'] }],
  [
    'Enter shortly after a scan confirms the number that was typed before the scan',
    '130:12 400:6 10:901100000003⏎⏎ 150:⏎',
    { stored: ['12'], codes: ['6901100000003'] },
  ],
  [
    'a digit typed just before a scan goes into the code, not into the popup',
    '200:3 10:6901100000003⏎',
    { codes: ['36901100000003'] },
  ],
  [
    'a price typed just before a scan goes into the code, not into the popup',
    '140:18.8 260:6 10:901100000003⏎',
    { codes: ['18.86901100000003'] },
  ],
  [
    'a code may pause for almost a second before its last digits',
    '10:69011 900:0 60:0000003⏎⏎',
    { codes: ['6901100000003'] },
  ],
  ['a scan without Enter is dropped when the next number is typed', '10:6901100000003 1200:5⏎', { stored: ['5'] }],
])('while a popup is open, %s', (_, typing, result) => {
  type(typing)
  expect({ stored, codes, figure }).toEqual({ stored: [], codes: [], figure: '', ...result })
  now += 5000
  changed()
  expect(field.value).toBe('')
})

test.each(['6901100000003', '69011000', '6901', 'A1-22'])(
  '%s arrives complete if the connection pauses once, and an open popup keeps its number',
  code => {
    for (const pace of [8, 35, 60]) {
      for (let hangs = 0; hangs <= code.length; hangs++) {
        for (const [above, typed] of [
          [popup, '12'],
          [question, ''],
        ] as const) {
          dialogs.splice(0, 1, above)
          figure = ''
          touch()
          type('400:12')
          now += 400
          const pause = (place: number) => (place === hangs ? 290 : pace)
          for (const [place, sign] of [...code].entries()) press(sign, pause(place))
          expect([figure, field.value]).toEqual([typed, code])
          press('⏎', pause(code.length))
          expect([stored, codes.pop(), field.value]).toEqual([[], code, ''])
        }
      }
    }
  },
)

test('a key that is held down counts once in a popup, and shortcuts do not type, unlike keys with AltGr', () => {
  press('5', 400)
  for (let times = 0; times < 9; times++) press('5', times ? 40 : 500, { repeat: true })
  expect([figure, field.value]).toEqual(['5', ''])
  press('0', 400, { ctrlKey: true })
  press('7', 400, { ctrlKey: true, altKey: true })
  press('⏎', 400)
  press('⏎', 500, { repeat: true })
  expect(stored).toEqual(['57'])
})

test('if the screen has no scan field, a number that is typed after a scan does not go to the open popup', () => {
  const type = (text: string, pause: number) => {
    for (const sign of text) {
      now += pause
      const key = sign === '⏎' ? 'Enter' : sign
      document.body.dispatchEvent(at(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))
    }
  }
  type('5', 400)
  now += 400
  type('6901100000003⏎', 10)
  type('6⏎', 400)
  expect([figure, stored, overlay.unknownCodes?.text]).toEqual(['5', [], '未录入6901100000003 6'])
  type('7⏎', 400)
  expect(stored).toEqual(['57'])
})

test('a late line feed from the scanner does not confirm the popup that the scan has opened', () => {
  dialogs.pop()
  type('10:6901100000003⏎')
  dialogs.push(popup)
  type('200:⏎')
  expect([codes, stored]).toEqual([['6901100000003'], []])
})

test.each([
  [[popup], []],
  [[question], []],
  [[question], [popup]],
  [[], [popup]],
])(
  'a code arrives complete if a dialog opens or closes during the scan, and no popup gets any of it',
  (above, next) => {
    for (let place = 1; place < 13; place++) {
      dialogs.splice(0, dialogs.length, ...above)
      touch()
      type(`400:6 10:${'6901100000003'.slice(1, place)}`)
      dialogs.splice(0, dialogs.length, ...next)
      changed()
      type(`10:${'6901100000003'.slice(place)}⏎`)
      expect([place, codes.pop(), figure]).toEqual([place, '6901100000003', ''])
    }
  },
)

test('a tap that confirms a number waits in case the digits start a code, but no longer than a scanner needs for a key', async () => {
  let isKnown = false
  const know = () => waitForTypingPause().then(() => (isKnown = true))
  const pause = () => new Promise(resolve => setTimeout(resolve, 40))
  type('400:3 400:6 60:90')
  const known = know()
  await pause()
  expect([isKnown, figure]).toEqual([false, '3690'])
  type('60:1')
  await known
  expect(figure).toBe('3')

  type('60:100000003⏎')
  touch()
  type('400:4')
  isKnown = false
  const finished = know()
  await pause()
  expect(isKnown).toBe(false)
  now += 100
  await finished
  expect(figure).toBe('34')
})

test('a number typed just before a popup opens goes to the popup, but an older number or a scanned code does not', () => {
  const open = (after: number) => {
    now += after
    dialogs.push(popup)
    changed()
  }
  dialogs.pop()
  type('100:12')
  open(150)
  type('100:5⏎')
  expect([stored, field.value]).toEqual([['125'], ''])

  dialogs.pop()
  type('400:7')
  open(3000)
  expect([figure, field.value]).toEqual(['', ''])

  // what remains after Backspace goes to the popup too
  dialogs.pop()
  type('400:15←')
  field.value = '1'
  open(150)
  expect(figure).toBe('1')
  figure = ''

  // if the user confirms a number before the popup for it opens, the number isn't looked up as a code. On screens where codes open no
  // popups, it is.
  for (const [opensPopups, taken] of [
    ['true', []],
    [undefined, ['5']],
  ] as const) {
    dialogs.pop()
    if (!opensPopups) delete field.dataset.opensPopups
    const ended = showSpinner('')
    type('400:5⏎')
    ended()
    field.dataset.opensPopups = 'true'
    open(10)
    expect([codes, field.value, figure]).toEqual([taken, '', ''])
  }
  codes = []

  for (const [head, rest] of [
    ['69011', '00⏎'],
    ['69', '01100⏎'],
  ]) {
    dialogs.pop()
    type(`10:${head}`)
    open(10)
    type(`10:${rest}`)
  }
  expect([codes, figure]).toEqual([['6901100', '6901100'], ''])
})

test('numbers and codes are also told apart if they come from an input method, without key events', () => {
  const come = (data: string, pause = 400, name?: string) => {
    now += pause
    insert(data, name)
  }
  come('1，280')
  expect([figure, field.value]).toEqual(['1280', ''])
  figure = ''
  for (const text of '2。5') come(text)
  expect([figure, field.value]).toEqual(['2.5', ''])
  come('6901100000003\n')
  expect([figure, field.value, stored]).toEqual(['2.5', '6901100000003\n', []])
  field.value = ''
  come('\n')
  expect(stored).toEqual(['2.5'])
  // a whole code right after a number was confirmed
  press('⏎', 400)
  dialogs.pop()
  changed()
  come('6901100000003', 200)
  expect(field.value).toBe('6901100000003')
  // a code that includes its line break
  now += 5000
  field.value = ''
  come('6901100000003\r\n')
  expect(field.value.trim()).toBe('6901100000003')
  // a code whose first digits came before the popup opened
  now += 5000
  field.value = ''
  for (const text of '690') come(text, 20)
  dialogs.push(popup)
  changed()
  for (const text of '1100000003') come(text, 20)
  expect([figure, field.value]).toEqual(['', '6901100000003'])
  // composed text is already in the field when its event comes
  touch()
  field.value = '12'
  come('12', 5000, 'compositionend')
  expect([figure, field.value]).toEqual(['12', ''])
  // composed text that ended in a line break is a code, and the field has already submitted it
  come('6901100000003\n', 5000, 'compositionend')
  expect([figure, field.value]).toEqual(['12', ''])
})
