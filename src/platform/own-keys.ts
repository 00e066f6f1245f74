import { DOUBLE_TAP } from './overlay'
import { claims, NEXT_KEY, SHORTEST_BARCODE, SHORTEST_CODE, takesText } from './stray-scans'

/** A scanner's keys follow one another faster than anybody types. */
const SCANNED = 50
/** The link to a scanner may hang in the middle of a code. */
const HANGS = 1000

/** A popup with a keypad, which also takes what is typed on the device's own keys. */
export interface Keypad {
  /** Whether it is there, be it beneath something else. */
  isOpen(): boolean
  /** Takes a key; false while something lies over it. */
  press(key: string): boolean
  /** Gives what brings its figures back to this moment. */
  remember(): () => void
}
let keypad: Keypad = { isOpen: () => false, press: () => false, remember: () => () => {} }

const begin = () => ({
  text: '',
  last: Number.NEGATIVE_INFINITY,
  /** How many of its last keys came as fast as a scanner's. */
  fast: 0,
  isScan: false,
  /** Takes it back from the figure. */
  undo: undefined as (() => void) | undefined,
})
/** What was typed without a pause. It is a person's until it proves to be a scan. */
let run = begin()
let enteredAt = Number.NEGATIVE_INFINITY

/** Chinese keyboards have digits and stops of their own. */
function give(text: string): void {
  run.undo ??= keypad.remember()
  for (const key of text.normalize('NFKC').replace(/[。,]/g, '.')) if (/[\d.]/.test(key)) keypad.press(key)
}

/** Takes a sign. While a popup is open, nothing but scans gets into the field beneath. */
function take(sign: string, at: number, field?: HTMLTextAreaElement): void {
  const pause = at - run.last
  if (pause > (run.isScan ? HANGS : NEXT_KEY)) run = begin()
  run.text += sign
  run.last = at
  run.fast = pause < SCANNED ? run.fast + 1 : 1
  if (!run.isScan) findScan()
  if (!keypad.isOpen()) return
  if (!run.isScan) give(sign)
  else if (field) put(field, run.text)
}

function findScan(): void {
  const { text, fast, undo } = run
  // no figure has letters
  const isFast = fast >= (/[^\d.]/.test(text) ? 2 : SHORTEST_CODE)
  if (!isFast && (text.length < SHORTEST_BARCODE || text.includes('.'))) return
  undo?.()
  // a person may have typed just before a fast scanner
  if (isFast) give(text.slice(0, -fast))
  run.text = isFast ? text.slice(-fast) : text
  run.isScan = true
}

function put(field: HTMLTextAreaElement, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Takes an Enter, unless it ends a scan. Another one right after is a bounce, or the second of CR and LF. */
function enter(at: number, repeats = false): boolean {
  const again = repeats || at - enteredAt < DOUBLE_TAP
  const isOwn = !run.isScan && keypad.isOpen()
  enteredAt = at
  run = begin()
  return isOwn && (again || keypad.press('enter'))
}

/** The field beneath everything in which scanned codes arrive. Any other has its keys to itself. */
function scannersField(target: EventTarget | null): HTMLTextAreaElement | undefined {
  const field = takesText(target) ? (target as HTMLTextAreaElement) : undefined
  return field?.inputMode === 'none' && !field.closest('[role=dialog]') ? field : undefined
}

claims.key = event => {
  const { key, target, timeStamp: at, repeat } = event
  const field = scannersField(target)
  if (event.isComposing || event.keyCode === 229 || (!field && takesText(target))) return false
  if (key === 'Enter') {
    if (!enter(at, repeat)) return false
  } else {
    // one that is held down counts once
    if (key.length === 1 && !repeat) take(key, at, field)
    if (!keypad.isOpen() || (key.length > 1 && key !== 'Backspace')) return false
    if (key === 'Backspace') keypad.press('delete')
  }
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

/** Many scanners, and some keys, type through the phone's input method: their text comes without keys. */
function textCame(event: InputEvent | CompositionEvent): void {
  const { data, type, timeStamp: at } = event
  const field = scannersField(event.target)
  // a word that is being composed comes again when it is done
  if (!field || !data || !event.cancelable || !keypad.isOpen()) return
  event.preventDefault()
  if (type === 'compositionend') put(field, '')
  for (const sign of data) {
    const { text } = run
    if (!/[\r\n]/.test(sign)) take(sign, at, field)
    else if (!enter(at)) put(field, text + sign)
  }
}

/** The popup that has just opened gets what is typed on the device's own keys, but for scans. */
export function giveKeys(to: Keypad): void {
  keypad = to
  // who listens already isn't added twice
  addEventListener('beforeinput', textCame, true)
  addEventListener('compositionend', textCame, true)
}

/**
 * What stays in a scanner's field when a popup opens over it: a code that is coming in. Digits that were typed while the
 * popup was on its way are meant for it; older ones would stick to the next code.
 */
export function staysBeneath(text: string): string {
  if (!text || !keypad.isOpen()) return text
  const now = performance.now()
  // what an input method typed has left no keys: it is taken for a code
  if (!run.text) Object.assign(run, { text, last: now, isScan: true })
  if (run.isScan) return text
  run.text = text
  if (now - run.last < HANGS) give(text)
  return ''
}
