import { DOUBLE_TAP } from './overlay'
import { claims, NEXT_KEY, SHORTEST_BARCODE, SHORTEST_CODE, takesText } from './stray-scans'

/** A scanner's keys follow one another faster than anybody types. */
const SCANNED = 50
/** After so long a pause nothing goes on that was begun before it. */
const BREAK = 1000

/** A popup with a keypad, which also takes what is typed on the device's own keys. */
export interface Keypad {
  /** Whether it is there, be it beneath something else. */
  isOpen(): boolean
  /** Takes a key; false while something lies over it. */
  press(key: string): boolean
  /** Gives what brings its figures back to this moment. */
  remember(): () => void
}
const keypads = new Set<Keypad>()
const openKeypad = () => [...keypads].find(keypad => keypad.isOpen())

interface Key {
  readonly text: string
  readonly at: number
  /** Takes it back from the keypad, which has it. */
  undo?: () => void
}
/** What was typed since the last Enter. */
let keys: Key[] = []
let enteredAt = Number.NEGATIVE_INFINITY

/** A key as a keypad has it: Chinese keyboards have digits and stops of their own. */
const plain = ({ text }: Key) => text.normalize('NFKC').replace(/[。,]/, '.')

/** With which key the scan began that is coming in; -1 while it may as well be a person who types a figure. */
function scanStart(last = keys.length - 1): number {
  const gap = (at: number) => keys[at]!.at - keys[at - 1]!.at
  // the link to a scanner may hang between two keys: whatever is close to its others belongs to the code
  let start = Math.max(last, 0)
  while (start > 0 && gap(start) < NEXT_KEY) start--
  // and a code that has broken off goes on
  const before = start > 0 && gap(start) < BREAK ? scanStart(start - 1) : -1
  if (before >= 0) return before
  for (let fast = 1, at = start + 1; at <= last; at++) {
    fast = gap(at) < SCANNED ? fast + 1 : 1
    if (fast === SHORTEST_CODE) return start
  }
  const text = keys
    .slice(start, last + 1)
    .map(plain)
    .join('')
  return /[^\d.]/.test(text) || (text.length >= SHORTEST_BARCODE && !text.includes('.')) ? start : -1
}

function give(keypad: Keypad, key: Key): void {
  key.undo = keypad.remember()
  keypad.press(plain(key))
}

/** Takes a key for an open keypad. What it answers is for the scanner's field: a scan, with what the keypad has had of it. */
function sort(keypad: Keypad, key: Key): string {
  keys.push(key)
  const start = scanStart()
  if (start < 0) {
    give(keypad, key)
    return ''
  }
  const taken = keys.slice(start).filter(one => one.undo || one === key)
  taken[0]?.undo?.()
  for (const one of taken) one.undo = undefined
  return taken.map(({ text }) => text).join('')
}

/** A bounce, the second of CR and LF: nobody means it. */
function entersAgain(at: number): boolean {
  const again = at - enteredAt < DOUBLE_TAP
  enteredAt = at
  return again
}

/** Whether an Enter ends a scan; otherwise it is a person's. */
function endsScan(at: number): boolean {
  const last = keys[keys.length - 1]
  const ends = last !== undefined && at - last.at < BREAK && scanStart() >= 0
  keys = []
  return ends
}

/**
 * What stays in a scanner's field when a popup opens over it: a code that is coming in goes on there. Digits that were typed
 * while the popup was on its way are meant for it; older ones would stick to the next code.
 */
export function staysBeneath(text: string): string {
  const keypad = openKeypad()
  if (!keypad || text === '' || text !== keys.map(key => key.text).join('') || scanStart() >= 0) return text
  if (performance.now() - keys[keys.length - 1]!.at < BREAK) for (const key of keys) give(keypad, key)
  return ''
}

/** The field beneath everything in which scanned codes arrive. Any other has its keys to itself. */
const isScanners = (field: HTMLTextAreaElement) => field.inputMode === 'none' && !field.closest('[role=dialog]')

let writes = false
function write(field: HTMLTextAreaElement, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  writes = true
  field.dispatchEvent(new Event('input', { bubbles: true }))
  writes = false
}

/** Hears every key. Only an Enter that confirms a popup is taken whole: the others may yet prove to be a scan. */
function keyDown(event: KeyboardEvent): boolean {
  const { key, target, timeStamp: at } = event
  if (event.ctrlKey || event.metaKey || event.isComposing || event.keyCode === 229) return false
  const field = takesText(target) ? (target as HTMLTextAreaElement) : undefined
  if (field && !isScanners(field)) {
    keys = []
    return false
  }
  const keypad = openKeypad()
  if (key === 'Enter') {
    const again = entersAgain(at) || event.repeat
    if (endsScan(at) || !keypad || !(again || keypad.press('enter') || field)) return false
  } else if (!keypad) {
    if (key === 'Backspace') keys.pop()
    if (key.length === 1) keys = field ? [...keys.filter(({ undo }) => !undo), { text: key, at }] : []
    return false
  } else if (key === 'Backspace') {
    keys = []
    keypad.press('delete')
  } else if (key.length === 1) {
    // one that is held down counts once
    const code = event.repeat && scanStart() < 0 ? '' : sort(keypad, { text: key, at })
    if (code && field) write(field, code)
  } else return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

/** Many scanners, and some keys, type through the phone's input method: their text comes without keys. */
let held = ''
function comes({ target }: Event): void {
  if (takesText(target)) held = (target as HTMLTextAreaElement).value
}
function came(event: Event): void {
  const field = event.target as HTMLTextAreaElement
  const keypad = openKeypad()
  if (writes || !keypad || !takesText(field) || !isScanners(field)) return
  const before = field.value.startsWith(held) ? held : ''
  let code = ''
  for (const text of field.value.slice(before.length)) {
    const at = event.timeStamp
    if (!/[\r\n]/.test(text)) code += sort(keypad, { text, at })
    else {
      const again = entersAgain(at)
      if (endsScan(at)) code += text
      else if (!again) keypad.press('enter')
    }
  }
  field.value = code ? before + code : held
  if (!code) event.stopImmediatePropagation()
}

/**
 * Digits that are typed on the device's own keys while a popup with a keypad is open go to its figure, and Enter confirms it.
 * The scanner types like that, too: its codes go on to the field that waits for them. Gives what ends it.
 */
export function joinKeypad(keypad: Keypad): () => void {
  keypads.add(keypad)
  // who listens already isn't added twice
  addEventListener('beforeinput', comes, true)
  addEventListener('input', came, true)
  return () => void keypads.delete(keypad)
}
claims.key = keyDown
