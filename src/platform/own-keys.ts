import { dialogs, isOverlaid } from './dialogs'
import { overlay, toastFailure } from './overlay'
import { claims, NEXT_KEY, SHORTEST_BARCODE, SHORTEST_CODE, takesText } from './stray-scans'

/** A scanner's keys follow one another faster than anybody types. */
const SCANNED = 80
/** The keys of one code, or its CR and LF, follow one another closer than this. */
const CLOSE = 100
/** The link to a scanner may hang in the middle of a code. */
const HANGS = 1000

const begin = (last = Number.NEGATIVE_INFINITY, bounces = 0) => ({
  text: '',
  last,
  /** An Enter so soon after it is a bounce, or the second of CR and LF. */
  bounces,
  /** How many of its keys came as fast as a scanner's. */
  fast: 0,
  isCode: false,
  /** Take its keys back from what lay above the field, one for each key that came there. */
  undo: [] as ((() => void) | undefined)[],
})
/** Keys without a pause between them belong together: they are all a figure or all a code. */
let run = begin()

/** Whether something lies above the scanner's field. What is typed during a wait is for whatever that brings. */
const isCovered = () => isOverlaid() && overlay.masks.length === 0
const keypad = () => (isCovered() ? dialogs[dialogs.length - 1]?.keypad : undefined)

/** Chinese keyboards have digits and stops of their own. */
const plain = (text: string) => text.normalize('NFKC').replace(/。/g, '.')

function give(text: string): void {
  for (const key of plain(text)) {
    run.undo.push(keypad()?.remember())
    if (/[\d.]/.test(key)) keypad()?.press(key)
  }
}

/** Letters make a code, a decimal point or the comma of "1,280" makes a figure; else the length tells, or the pace of most keys. */
function isCode({ text, fast }: typeof run): boolean {
  if (/[^\d.,]/.test(plain(text))) return text.length > 1
  const isFast = text.length >= SHORTEST_CODE && 2 * fast >= text.length
  return (isFast || text.length >= SHORTEST_BARCODE) && !/[.,]/.test(plain(text))
}

/** Takes a key, or what came at once, while something lies above the field, which then gets nothing but codes. */
function take(text: string, at: number, field?: HTMLTextAreaElement): void {
  const pause = at - run.last
  if (pause >= (run.isCode ? HANGS : NEXT_KEY)) run = begin()
  const head = run.text
  run.fast += head && pause < SCANNED ? text.length : text.length - 1
  run.text += text
  run.last = at
  if (!run.isCode && isCode(run)) {
    run.isCode = true
    for (const undo of run.undo.reverse()) undo?.()
    // what got its first keys has closed since; the browser adds the rest
    if (run.undo.length > 0 && field && !isCovered()) put(field, head)
  }
  if (!isCovered()) return
  if (!run.isCode) give(text)
  else if (field) put(field, run.text)
}

function put(field: HTMLTextAreaElement, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/**
 * Takes an Enter, unless it ends a code. One right after another confirms nothing: it could be a popup that nobody has seen
 * yet. For the same reason a figure isn't taken that is confirmed during the wait for its popup.
 */
function enter(at: number, field?: HTMLTextAreaElement, repeats = false): boolean {
  const { text, last, bounces } = run
  const waits = overlay.masks.length > 0 && field?.matches('[data-beneath]')
  const endsCode = isScanning(at)
  const isBounce = !text && at - last < bounces
  if (isBounce) run.last = at
  // who scans over a popup has seen it, and may confirm at once what he typed there before
  else run = begin(at, endsCode && isCovered() ? CLOSE : NEXT_KEY)
  if (!(isOverlaid() || waits) || endsCode) return false
  if (waits && text && field) {
    toastFailure(`未录入${text}`, 3000)
    put(field, '')
  } else if (!repeats && !isBounce) keypad()?.press('enter')
  return true
}

/** The field beneath everything in which scanned codes arrive. Any other has its keys to itself. */
function scannersField(target: EventTarget | null): HTMLTextAreaElement | undefined {
  const field = takesText(target) ? (target as HTMLTextAreaElement) : undefined
  return field?.inputMode === 'none' && !field.closest('[role=dialog]') ? field : undefined
}

/** The key whose text the field is about to get. */
let keyed = ''

claims.key = event => {
  const { key, target, timeStamp: at, repeat } = event
  const field = scannersField(target)
  const isOurs = field ?? (!takesText(target) && keypad())
  if (!isOurs || event.isComposing || event.keyCode === 229) return false
  // the browser's own, such as Ctrl and 0. AltGr counts as Ctrl and Alt, and some scanners press Alt with every key
  if (event.metaKey || (event.ctrlKey && !event.altKey)) return false
  let isTaken = isCovered()
  if (key === 'Enter') isTaken = enter(at, field, repeat)
  else if (key === 'Backspace') {
    // no scanner takes anything back
    run = begin(at)
    keypad()?.press('delete')
  } else if (key.length > 1) return false
  // one that is held down counts once
  else if (!repeat) take(key, at, field)
  keyed = isTaken ? '' : key
  if (!isTaken) return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

/** Many scanners, and some keys, type through the phone's input method: their text comes without keys. */
export function textCame(event: InputEvent | CompositionEvent): void {
  const { data, type, timeStamp: at } = event
  const field = scannersField(event.target)
  const isKnown = data === keyed
  keyed = ''
  // a word that is being composed comes again when it is done
  if (!field || !data || !event.cancelable || isKnown) return
  const isComposed = type === 'compositionend'
  if (isCovered()) event.preventDefault()
  if (isCovered() && isComposed) put(field, '')
  for (const part of data.match(/[\r\n]|[^\r\n]+/g) ?? []) {
    if (!/[\r\n]/.test(part)) take(part, at, field)
    // the field has seen the end of a composed code already
    else if (!enter(at, field) && isCovered()) put(field, isComposed ? '' : field.value + part)
  }
}

/** Whether a code is coming in. */
export const isScanning = (at = performance.now()): boolean => run.isCode && at - run.last < HANGS

/**
 * Waits until the last keys are known to be a figure or a code: whoever confirms a figure by a tap may do so while the next
 * code comes in, whose first keys stand in the figure.
 */
export async function keysKnown(): Promise<void> {
  const isOpen = () => run.text && !run.isCode && performance.now() - run.last < CLOSE
  while (isOpen()) await new Promise(resolve => setTimeout(resolve, 10))
}

/**
 * What stays in a scanner's field when something opens over it: a code that is coming in. A figure that was typed while a
 * popup was on its way is meant for that. Anything older would stick to the next code.
 */
export function staysBeneath(text: string): string {
  if (isScanning()) return text
  if (performance.now() - run.last < HANGS) give(text)
  return ''
}
