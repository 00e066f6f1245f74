// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { type Dialog, dialogs } from './dialogs'
import { overlay, showMask } from './overlay'
import { keysKnown, staysBeneath, textCame } from './own-keys'
import { watchStrayScans } from './stray-scans'

let now = 5000
let field: HTMLTextAreaElement
let codes: string[]
let figure: string
let stored: string[]

const popup = {
  component: {},
  keypad: {
    hasFocus: true,
    press(key: string) {
      if (key === 'enter') stored.push(figure)
      figure = key === 'enter' ? '' : key === 'delete' ? figure.slice(0, -1) : figure + key
    },
    remember() {
      const before = figure
      return () => (figure = before)
    },
  },
} as unknown as Dialog
const question = { component: {} } as Dialog

beforeAll(() => {
  performance.now = () => now
  watchStrayScans()
  field = document.body.appendChild(document.createElement('textarea'))
  field.inputMode = 'none'
  field.dataset.beneath = 'true'
  field.addEventListener('beforeinput', textCame)
  field.addEventListener('compositionend', textCame)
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

/** The user looks at what stands open. */
const touch = () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
/** What the field does when something opens or closes above it. */
function changed(): void {
  field.value = staysBeneath(field.value)
}

const at = (event: Event) => Object.defineProperty(event, 'timeStamp', { value: now })

/** Presses a key of the device so many milliseconds after the last one; ⏎ is Enter, ← takes a key back. */
function press(sign: string, pause: number): void {
  now += pause
  const key = { '⏎': 'Enter', '←': 'Backspace' }[sign] ?? sign
  const typed = field.dispatchEvent(at(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))
  if (typed && key.length === 1) insert(key)
}

/** What a key or an input method is about to write. */
function insert(data: string, name = 'beforeinput'): void {
  const event = Object.assign(new Event(name, { bubbles: true, cancelable: true }), { data })
  field.dispatchEvent(at(event))
  if (!event.defaultPrevented) field.value += data
}

/** Types "150:12 10:6901": so many milliseconds before each key. */
function type(typing: string): void {
  for (const part of typing.split(' ')) {
    const [pause, text] = part.split(':')
    for (const sign of text!) press(sign, Number(pause))
  }
}

test.each<[string, string, { stored?: string[]; codes?: string[]; figure?: string }]>([
  ['digits are a figure, and Enter confirms it', '120:12.4←5⏎', { stored: ['12.5'] }],
  ['so is a long amount', '120:12345.67', { figure: '12345.67' }],
  ['also with its commas', '120:1,234,567.89', { figure: '1234567.89' }],
  ['and a quick thumb', '100:1234567', { figure: '1234567' }],
  ['digits that were taken back make no code', '130:12←23←3456', { figure: '123456' }],
  ['lines stored one right after the other are all stored', '90:3⏎4⏎5⏎', { stored: ['3', '4', '5'] }],
  ['the second half of a double press stores nothing', '200:5⏎ 90:⏎', { stored: ['5'] }],
  [
    'Enter right after a scan confirms what was typed before it',
    '130:12 400:6 10:901100000003⏎⏎ 150:⏎',
    { stored: ['12'], codes: ['6901100000003'] },
  ],
  ['a scan is never some of each', '200:3 10:6901100000003⏎', { codes: ['36901100000003'] }],
  ['nor does it end a price', '140:18.8 260:6 10:901100000003⏎', { codes: ['18.86901100000003'] }],
  ['the end of a code may hang longer', '10:69011 900:0 60:0000003⏎⏎', { codes: ['6901100000003'] }],
  ['a scan without its Enter is gone by the next figure', '10:6901100000003 1200:5⏎', { stored: ['5'] }],
])('over an open popup %s', (_, typing, result) => {
  type(typing)
  expect({ stored, codes, figure }).toEqual({ stored: [], codes: [], figure: '', ...result })
  now += 5000
  changed()
  expect(field.value).toBe('')
})

test.each(['6901100000003', '69011000', '6901', 'A1-22'])(
  '%s is scanned whole where the link hangs once, and leaves what lies above as it was',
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

test('where no field takes codes, what is typed after one that was scanned over a popup is not for that', () => {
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
  expect([figure, stored, overlay.missed?.text]).toEqual(['5', [], '未录入6901100000003 6'])
  type('7⏎', 400)
  expect(stored).toEqual(['57'])
})

test('the line feed of a scan confirms nothing in the popup that the scan has opened, however late it comes', () => {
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
])('a code is whole, and out of what lies above, where something opens or closes while it comes in', (above, next) => {
  for (let place = 1; place < 13; place++) {
    dialogs.splice(0, dialogs.length, ...above)
    touch()
    type(`400:6 10:${'6901100000003'.slice(1, place)}`)
    dialogs.splice(0, dialogs.length, ...next)
    changed()
    type(`10:${'6901100000003'.slice(place)}⏎`)
    expect([place, codes.pop(), figure]).toEqual([place, '6901100000003', ''])
  }
})

test('a tap that confirms a figure waits for the rest of a code, and no longer than a scanner takes for a key', async () => {
  let isKnown = false
  const know = () => keysKnown().then(() => (isKnown = true))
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

test('what was typed while a popup was on its way is meant for it, unless it is old or a scan', () => {
  const open = (after: number) => {
    now += after
    dialogs.push(popup)
    field.value = staysBeneath(field.value)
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

  // what is left of it after a key was taken back counts, too
  dialogs.pop()
  type('400:15←')
  field.value = '1'
  open(150)
  expect(figure).toBe('1')
  figure = ''

  // nor does one become a code that was confirmed before its popup came; where none comes, it is one
  for (const [beneath, taken] of [
    ['true', []],
    [undefined, ['5']],
  ] as const) {
    dialogs.pop()
    if (!beneath) delete field.dataset.beneath
    const ended = showMask('')
    type('400:5⏎')
    ended()
    field.dataset.beneath = 'true'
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

test('what comes through an input method, without keys, is told apart as well', () => {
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
  // a whole code right after a figure was confirmed
  press('⏎', 400)
  dialogs.pop()
  changed()
  come('6901100000003', 200)
  expect(field.value).toBe('6901100000003')
  // and one that comes with its line break
  now += 5000
  field.value = ''
  come('6901100000003\r\n')
  expect(field.value.trim()).toBe('6901100000003')
  // the head of a code that was there before the popup
  now += 5000
  field.value = ''
  for (const text of '690') come(text, 20)
  dialogs.push(popup)
  changed()
  for (const text of '1100000003') come(text, 20)
  expect([figure, field.value]).toEqual(['', '6901100000003'])
  // a word that was composed stands in the field by then
  touch()
  field.value = '12'
  come('12', 5000, 'compositionend')
  expect([figure, field.value]).toEqual(['12', ''])
  // and one that ended in a line break is a code that the field has taken
  come('6901100000003\n', 5000, 'compositionend')
  expect([figure, field.value]).toEqual(['12', ''])
})
