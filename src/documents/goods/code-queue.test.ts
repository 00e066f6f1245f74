// @vitest-environment happy-dom
import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import ScanField from '@/components/ScanField.vue'
import { type Dialog, dialogs } from '@/platform/dialogs'
import '@/platform/protected-fields'
import { overlay, runWithSpinner } from '@/platform/overlay'
import { getReceiverOfTypedKeys, registerCodeUnlessRepeated } from '@/platform/scans'
import { watchForScansOutsideFields } from '@/platform/stray-scans'
import { show } from '@/testing/show'
import { CodeQueue } from './code-queue'

watchForScansOutsideFields()

let queue: CodeQueue
/** The stored quantities, each after the code of its product. */
let stored: string[]
/** Codes whose popup rejects every quantity, until MEND in `work` corrects the cause. */
let refused: Set<string>
let delay: number
let said: string[]

class Popup {
  figure = ''
  replaces = true
  readonly hasFocusedField = true
  constructor(private readonly done: (figure: string) => boolean) {}
  press(key: string) {
    if (key === 'enter') this.replaces = !this.done(this.figure)
    else if (key === 'delete') this.figure = this.figure.slice(0, -1)
    else this.figure = (this.replaces ? '' : this.figure) + key
    if (key !== 'enter') this.replaces = false
  }
  replaceNumberOnNextKey() {
    this.replaces = true
  }
  createUndoAction() {
    const { figure, replaces } = this
    return () => void Object.assign(this, { figure, replaces })
  }
}

const open = (code: string) =>
  new Promise<void>(resolve => {
    const keypad = new Popup(figure => {
      if (refused.has(code)) return false
      stored.push(`${code} ${figure}`)
      dialogs.splice(0, 1)
      resolve()
      return true
    })
    dialogs.push({ component: {}, keypad } as unknown as Dialog)
  })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  dialogs.splice(0)
  Object.assign(overlay, { spinners: [], notices: [], unknownCodes: undefined })
  stored = []
  said = []
  refused = new Set()
  delay = 0
  queue = new CodeQueue(async code => {
    await runWithSpinner('', () => new Promise(resolve => setTimeout(resolve, delay)))
    if (!/^69\d{4}/.test(code)) queue.reportFailure('未查询到商品', code)
    else await open(code)
    return true
  })
  const onConfirm = (code: string) => queue.addCode(code)
  show(ScanField, { label: '', isListening: true, opensPopups: true, onConfirm })
})
afterEach(() => {
  touch()
  vi.useRealTimers()
})

const touch = () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))

/** Records the current message, if it is a new one. */
function see(): void {
  if (said[said.length - 1] !== overlay.toast) said.push(overlay.toast)
}

async function press(key: string, pause: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(pause)
  const field = document.querySelector('textarea')!
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
  Object.defineProperty(event, 'timeStamp', { value: performance.now() })
  if (field.dispatchEvent(event) && key !== 'Enter') {
    const isAll = field.value !== '' && field.selectionStart === 0 && field.selectionEnd === field.value.length
    field.value =
      (isAll ? '' : key === 'Backspace' ? field.value.slice(0, -1) : field.value) + (key.length === 1 ? key : '')
    field.setSelectionRange(field.value.length, field.value.length)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  see()
}

const keys: Record<string, string> = { '⏎': 'Enter', '←': 'Backspace' }

/**
 * Simulates a user. Words with six digits are scanned, others are typed: "690001 12⏎" scans a code and types its quantity. ⏎ is Enter,
 * ← is Backspace, and _ is a space at the end of a barcode. TOUCH touches the screen, MEND touches it and corrects what made popups reject
 * quantities, and WAIT waits for two seconds.
 */
async function work(day: string): Promise<void> {
  for (const word of day.split(' ')) {
    if (word === 'MEND') refused.clear()
    if (word === 'TOUCH' || word === 'MEND') touch()
    else if (word === 'WAIT') await vi.advanceTimersByTimeAsync(2000)
    else if (/^\d{6}_?$/.test(word)) {
      for (const [at, key] of [...word.replace('_', ' '), 'Enter'].entries()) await press(key, at ? 8 : 400)
    } else for (const [at, key] of [...word].entries()) await press(keys[key] ?? key, at ? 120 : 400)
  }
  await vi.advanceTimersByTimeAsync(300)
  see()
}

const shown = () => (dialogs[0]?.keypad as Popup | undefined)?.figure

test.each([0, 300, 2500])('each code gets the quantity typed after it, even if responses take %i ms', async slow => {
  delay = slow
  const day = Array.from({ length: 10 }, (_, at) => `6900${10 + at} ${at + 1}⏎`)
  await work(day.join(' '))
  await vi.advanceTimersByTimeAsync(delay * 10)
  expect(stored).toEqual(day.map(one => one.slice(0, -1)))
})

test('the message about failed codes stays until the user has touched the screen and no popup is open', async () => {
  refused.add('690005')
  await work('690001 1⏎ 700002 2⏎ 690003 3⏎ 700004 4⏎ 700002 2⏎ 690005 5⏎ WAIT WAIT')
  const all = '未查询到商品：700002 2、700004 4、700002 2'
  expect([overlay.toast, overlay.unknownCodes?.text]).toEqual(['', all])
  await work('TOUCH WAIT WAIT WAIT WAIT WAIT MEND ⏎ WAIT WAIT')
  expect([dialogs, overlay.unknownCodes?.text]).toEqual([[], all])
  await work('WAIT')
  expect(overlay.unknownCodes).toBeUndefined()
  // a user who types a code is looking at the screen, so this message disappears by itself
  await work('70 00023⏎')
  expect(overlay.toast).toBe('未查询到商品：7000023')
  await work('WAIT WAIT')
  expect([overlay.toast, overlay.unknownCodes]).toEqual(['', undefined])
  // a code from a scanner that pauses before Enter doesn't count as typed, so its message stays
  for (const key of 'A1-22') await press(key, 8)
  await press('Enter', 120)
  await work('WAIT WAIT')
  expect(overlay.unknownCodes?.text).toBe('未查询到商品：A1-22')
})

test.each([900, 1100, 1300, 1500])(
  'an unknown code is reported only once, even if a slow scanner sends the next code while the response arrives, after %i ms',
  async slow => {
    delay = slow
    await work('900001 9⏎ 6900020000⏎ 6⏎ WAIT WAIT')
    expect([stored, overlay.unknownCodes?.text]).toEqual([['6900020000 6'], '未查询到商品：900001 9'])
  },
)

test('a code that the screen no longer accepts gets no more keys', async () => {
  const late = new CodeQueue(() => new Promise(resolve => setTimeout(() => resolve(false), 100)))
  registerCodeUnlessRepeated('690001', { isScanned: true })
  void late.addCode('690001')
  getReceiverOfTypedKeys()?.press('5')
  await vi.advanceTimersByTimeAsync(300)
  expect([overlay.unknownCodes?.text, getReceiverOfTypedKeys()]).toEqual(['未录入690001 5', undefined])
})

test('if a location is scanned again for the next product, the second scan stays in the queue', () => {
  const isBusy = () => true
  const queue = new CodeQueue(async () => true, isBusy)
  for (const code of ['A3', '690002', 'A3']) void queue.addCode(code)
  queue.removeLocationFromQueue(queue.findPossibleLocationScan()!)
  expect(overlay.notices[0]?.text).toBe('待录入：A3、690002')
})

interface State {
  stored?: string[]
  /** The quantity in the open popup. */
  shown?: string
  waiting?: string
}
interface Slip {
  what: string
  day: string
  comes: State
  said?: string
  next?: string
  ends?: State
  /** Whether the user looks at the screen and waits for each response. Such cases run without a delay. */
  looks?: true
  /** The response time in milliseconds, if it matters. */
  slow?: number
}
const slips: Slip[] = [
  {
    what: 'the user forgets an Enter',
    day: '690001 12 690002 24⏎ 690003 36⏎',
    comes: { shown: '12', waiting: '待录入：690003 36、690002 24' },
    next: '⏎ WAIT',
    ends: { stored: ['690001 12', '690002 24', '690003 36'] },
  },
  {
    what: 'a popup rejects a quantity; once that is corrected, the user also has to confirm the next one',
    day: '690009 12⏎ 690002 24⏎',
    comes: { shown: '12', waiting: '待录入：690002 24' },
    next: 'MEND ⏎ WAIT',
    ends: { stored: ['690009 12'], shown: '24' },
  },
  {
    what: 'a code is unknown',
    day: '900001 100⏎ 690002 24⏎',
    comes: { stored: ['690002 24'] },
    said: '未查询到商品：900001 100',
  },
  {
    what: 'a code is unknown, and the user forgets the Enter after its quantity',
    day: '900001 100 690002 24⏎',
    comes: { stored: ['690002 24'] },
    said: '未查询到商品：900001 100',
  },
  {
    what: 'the same unknown code is scanned twice while a popup is open',
    day: '690001 900001 5⏎ 900001 7⏎ 690002 TOUCH ⏎ WAIT',
    comes: { stored: ['690001 '], shown: '' },
    said: '未查询到商品：900001 5、900001 7',
  },
  { what: 'the trigger is pulled twice', day: '690001 690001 12⏎', comes: { stored: ['690001 12'] } },
  {
    what: 'the trigger is pulled twice, and in between the user adds a forgotten Enter',
    day: '690001 12 690002 ⏎ 690002 24⏎',
    comes: { stored: ['690001 12', '690002 24'] },
    looks: true,
  },
  {
    what: 'the scanner misses a code, and its quantity must not be looked up as a code',
    day: '690001 12⏎ 100⏎ 690002 24⏎',
    comes: { stored: ['690001 12', '690002 24'] },
    said: '未录入690001 100',
    slow: 1500,
  },
  {
    what: 'the same product is scanned again for a second pallet',
    day: '690001 12⏎ 690001 5⏎',
    comes: { stored: ['690001 12', '690001 5'] },
  },
  {
    what: 'the next product is scanned while a popup still lacks its quantity, which the user types there after a tap',
    day: '690001 690002 5⏎ TOUCH 5⏎',
    comes: { stored: ['690001 5'], shown: '5' },
    next: '7⏎',
    ends: { stored: ['690001 5', '690002 7'] },
    looks: true,
  },
  {
    what: 'a quantity is confirmed after the next product was scanned',
    day: '690001 3 690002 ⏎',
    comes: { stored: ['690001 3'] },
    looks: true,
  },
  {
    what: 'barcodes end with a space, the trigger is pulled twice, and a code is unknown',
    day: '690001_ 690001_ 12⏎ 900001_ 100⏎ 690002_ 24⏎',
    comes: { stored: ['690001 12', '690002 24'] },
    said: '未查询到商品：900001 100',
  },
  {
    what: 'Backspace is pressed before anything was typed, while the product is being looked up',
    day: '690001 ←6⏎ 690002 5←←7⏎',
    comes: { stored: ['690001 6', '690002 7'] },
    slow: 1500,
  },
  {
    what: 'a slow scanner reads a barcode that is not a product, while products are being looked up',
    day: '690001 5⏎ 690002 6⏎ A12⏎ 690003 7⏎',
    comes: { stored: ['690001 5', '690002 6', '690003 7'] },
    said: '未查询到商品：A12',
    slow: 1500,
  },
  {
    what: 'a slow scanner reads a product after an unknown code, whose quantity has no Enter',
    day: '900001 55 6900020000⏎ 6⏎',
    comes: { stored: ['6900020000 6'] },
    said: '未查询到商品：900001 55',
  },
  {
    what: 'a quantity is corrected after the next product was scanned',
    day: '690001 12 690002 ←5⏎',
    comes: { stored: ['690001 15'], shown: '' },
    looks: true,
  },
  {
    what: 'the quantity of a waiting code is corrected',
    day: '690001 690002 12⏎←3⏎ TOUCH 5⏎',
    comes: { stored: ['690001 5'], shown: '13' },
    looks: true,
  },
  {
    what: 'after an unknown code, the user types the number of the product',
    day: '900001 690002⏎ 7⏎',
    comes: { stored: ['690002 7'] },
    looks: true,
  },
  {
    what: 'after touching the screen, the user slowly types a quantity before its popup has opened',
    day: '690001 WAIT 690002 TOUCH 5⏎ 1 2⏎',
    comes: { stored: ['690001 5', '690002 12'] },
    slow: 500,
  },
  {
    what: 'after touching the screen, the user types a second quantity, and not the rest of the first one',
    day: '690001 690002 5 WAIT TOUCH 3⏎ 7⏎',
    comes: { stored: ['690001 3'], shown: '5', waiting: '待录入：690002 7' },
    slow: 1500,
  },
  {
    what: 'without any scan, the user types an unknown barcode and then a short product number',
    day: '9000000099⏎ 690002⏎ 7⏎',
    comes: { stored: ['690002 7'] },
    looks: true,
  },
  {
    what: 'the user types a barcode with a pause in the middle',
    day: '69 00000003⏎ 7⏎',
    comes: { stored: ['6900000003 7'] },
    looks: true,
  },
  {
    what: 'a slow scanner reads a code with letters while a product is being looked up',
    day: '690001 5⏎ 690004A⏎ 7⏎',
    comes: { stored: ['690001 5', '690004A 7'] },
    slow: 2500,
  },
  {
    what: 'after an unknown code, the user types a barcode',
    day: '900001 69000000 03⏎ 7⏎',
    comes: { stored: ['6900000003 7'] },
    looks: true,
  },
]
const timed = slips.flatMap(slip =>
  (slip.slow ? [slip.slow] : slip.looks ? [0] : [0, 1500]).map(slow => ({ ...slip, slow })),
)
test.each(timed)('$what (response time: $slow ms)', async ({ slow, day, comes, said: told, next, ends }) => {
  delay = slow
  refused.add('690009')
  const expectState = async (state: State) => {
    await vi.advanceTimersByTimeAsync(2 * delay)
    const now = { stored, shown: shown() ?? '', waiting: overlay.notices.map(({ text }) => text).join() }
    expect(now).toEqual({ stored: [], shown: '', waiting: '', ...state })
  }
  await work(day)
  await expectState(comes)
  if (told) expect([...said, overlay.unknownCodes?.text]).toContain(told)
  if (next) await work(next)
  if (ends) await expectState(ends)
})

test('a slow scanner that reads the next code while a popup opens leaves no digits in the popup', async () => {
  delay = 700
  await work('690001 69000002⏎')
  expect([shown(), overlay.notices[0]?.text]).toEqual(['', '待录入：69000002'])
})

test.each<[string, Iterable<string>]>([
  ['key by key', '690002⏎'],
  ['as one text with a line break', ['690002\r\n']],
])(
  'a code that is scanned into the remark of an open popup goes to the queue and leaves the remark unchanged: %s',
  async (_, scan) => {
    await work('690001 WAIT')
    const popup = document.body.appendChild(document.createElement('div'))
    popup.className = 'popup'
    const remark = popup.appendChild(document.createElement('textarea'))
    const type = async (text: Iterable<string>, pause: number) => {
      for (const sign of text) {
        await vi.advanceTimersByTimeAsync(pause)
        const event = (name: string, terms: object) =>
          Object.defineProperties(new Event(name, { bubbles: true, cancelable: true }), {
            timeStamp: { value: performance.now() },
            ...Object.fromEntries(Object.entries(terms).map(([key, value]) => [key, { value }])),
          })
        if (!remark.dispatchEvent(event('keydown', { key: sign === '⏎' ? 'Enter' : sign })) || sign === '⏎') continue
        remark.dispatchEvent(event('beforeinput', { data: sign }))
        remark.value += sign
        remark.dispatchEvent(event('input', { data: sign }))
      }
    }
    touch()
    await type('urgent 12', 120)
    // words that the user picks on the phone's keyboard arrive at once, like a scan, but belong to the remark
    await type([', at gate No.2'], 400)
    await type('⏎', 1000)
    // the trigger is pulled twice
    for (const _ of [1, 2]) await type(scan, 8)
    expect([remark.value, overlay.notices[0]?.text]).toEqual(['urgent 12, at gate No.2', '待录入：690002'])
    popup.remove()
    await work('7⏎ TOUCH 5⏎ WAIT ⏎')
    expect(stored).toEqual(['690001 5', '690002 7'])
  },
)

test('whatever the user forgets, no quantity goes to the wrong product and none is lost', async () => {
  const goods = fc.record({
    known: fc.boolean(),
    figure: fc.integer({ min: 1, max: 9999 }),
    enters: fc.boolean(),
    opens: fc.boolean(),
  })
  const days = fc.record({ day: fc.array(goods, { minLength: 1, maxLength: 8 }), slow: fc.constantFrom(0, 300, 2500) })
  await fc.assert(
    fc.asyncProperty(days, async ({ day, slow }) => {
      delay = slow
      stored = []
      const codes = day.map(({ known }, at) => `${known ? 69 : 90}000${at}`)
      refused = new Set(codes.filter((_, at) => !day[at]!.opens))
      await work(day.map(({ figure, enters }, at) => `${codes[at]} ${figure}${enters ? '⏎' : ''}`).join(' '))
      refused.clear()
      // presses every forgotten Enter
      for (let i = 0; i < 2 * day.length + 2; i++) await work('WAIT ⏎ WAIT')
      expect(stored).toEqual(day.flatMap(({ known, figure }, at) => (known ? `${codes[at]} ${figure}` : [])))
      touch()
    }),
    { numRuns: 60 },
  )
})

/** Waits until the queue is empty, or an open popup blocks it. */
const rest = () => vi.advanceTimersByTimeAsync(15_000)

/**
 * Presses a key after all lookups have ended, and checks that the key only affects the open popup or, without one, the scan field. If the
 * last scanned code was unknown (`isMissed`), Enter assigns a typed number to that code, and the number stays in the field.
 */
async function pressAlone(key: string, isMissed: boolean): Promise<void> {
  const popup = dialogs[0]?.keypad as Popup | undefined
  const { value, selectionStart, selectionEnd } = document.querySelector('textarea')!
  const now = () => ({ stored: stored.length, figure: shown(), text: document.querySelector('textarea')!.value })
  const expected = now()
  if (popup) {
    const alone = Object.assign(new Popup(() => true), { figure: popup.figure, replaces: popup.replaces })
    alone.press({ '⏎': 'enter', '←': 'delete' }[key] ?? key)
    Object.assign(expected, key === '⏎' ? { stored: stored.length + 1 } : { figure: alone.figure })
  } else if (key !== '⏎') {
    const isAll = selectionEnd > selectionStart
    expected.text = (isAll ? '' : key === '←' ? value.slice(0, -1) : value) + (key === '←' ? '' : key)
  } else if (!isMissed || value.length > 5) {
    expected.text = ''
    if (/^69\d{4}/.test(value)) expected.figure = ''
  }
  await work(key)
  await rest()
  // the popup of the next code in the queue may have opened
  if (key === '⏎' && popup) expected.figure = shown()
  expect([key, now()]).toEqual([key, expected])
}

test('if the user looks at the screen and waits, each key only affects the popup or field on top', async () => {
  const acts = fc.constantFrom('1', '2', '←', '⏎', '690001', '690002', '900003', '690005⏎', '45⏎')
  const days = fc.record({ day: fc.array(acts, { minLength: 1, maxLength: 15 }), slow: fc.constantFrom(0, 700) })
  await fc.assert(
    fc.asyncProperty(days, async ({ day, slow }) => {
      delay = slow
      let isMissed = false
      for (const act of day) {
        if (/^\d{6}$/.test(act)) {
          const isOpen = dialogs.length > 0
          await work(act)
          await rest()
          // the user touches the open popup, because it has to be finished first
          if (isOpen) touch()
          isMissed = !isOpen && act.startsWith('90')
        } else {
          for (const key of act) {
            const { value } = document.querySelector('textarea')!
            await pressAlone(key, isMissed)
            // the unknown code is done once its quantity is confirmed, or the user presses Backspace in the empty field
            if (value ? key === '⏎' : key === '←') isMissed = false
          }
        }
      }
      touch()
      while (dialogs.length > 0) {
        await work('⏎')
        await rest()
      }
      document.querySelector('textarea')!.value = ''
      // otherwise, the last typed key could count as the start of the next run's code
      await press('Backspace', 300)
    }),
    { numRuns: 60 },
  )
})

test('a location is not looked up as a product, even if it is scanned twice or a slow scan starts during its lookup', async () => {
  queue.notifyLocationDialog = () => {
    const place = refused.size > 0 && dialogs.length > 0 ? queue.findPossibleLocationScan() : undefined
    const end = () => {
      queue.removeLocationFromQueue(place!)
      refused.clear()
      dialogs[0]!.keypad!.press('enter')
    }
    if (place) setTimeout(end, 500)
  }
  refused.add('690001')
  await work('690001 1⏎ 700002 WAIT 700002 WAIT')
  refused.add('690003')
  await work('690003 3⏎ 700004')
  for (const key of '69000005') await press(key, 150)
  await press('Enter', 150)
  await work('WAIT 5⏎ WAIT')
  expect(stored).toEqual(['690001 1', '690003 3', '69000005 5'])
  expect(said.join()).not.toContain('未查询到')
})

test('if an unexpected error prevents a lookup, the user sees the code with its quantity, and the next codes are entered', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const error = new TypeError('unexpected response')
  queue = new CodeQueue(async code => {
    await runWithSpinner('', () => new Promise(resolve => setTimeout(resolve, 500)))
    if (code === '690001') throw error
    await open(code)
    return true
  })
  await work('690001 12⏎ 690002 2⏎ 690003 3⏎ WAIT')
  expect([overlay.unknownCodes?.text, stored]).toEqual(['查询失败：690001 12', ['690002 2', '690003 3']])
  expect(log.mock.calls).toEqual([[error]])
})
