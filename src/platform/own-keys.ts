import { isOverlaid } from './dialogs'
import { overlay, toastFailure } from './overlay'
import { CODES_STAND, isForMissed, keypadAbove, read, taker, touched } from './scans'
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
  /** The field into which the browser has written all of it. */
  field: undefined as HTMLTextAreaElement | undefined,
})
/** Keys without a pause between them belong together: they are all a figure or all a code. */
let run = begin()

/** Whether something lies above a scanner's field. */
const isBeneath = (field?: Element) => isOverlaid() && !field?.closest('[role=dialog]')
/** Whether it gets nothing but codes. */
const isCovered = (field?: Element) => taker() !== undefined || isBeneath(field)

/** Chinese keyboards have digits and stops of their own. */
const plain = (text: string) => text.normalize('NFKC').replace(/。/g, '.')

function give(text: string): void {
  for (const key of plain(text)) {
    run.undo.push(taker()?.remember())
    if (/[\d.]/.test(key)) taker()?.press(key)
  }
}

const isFast = ({ text, fast }: { text: string; fast: number }) =>
  text.length >= SHORTEST_CODE && 2 * fast >= text.length

/** Letters make a code, a decimal point or the comma of "1,280" makes a figure; else the length tells, or the pace of most keys. */
function isCode(run: { text: string; fast: number }): boolean {
  const { text } = run
  if (/[^\d.,]/.test(plain(text))) return text.length > 1
  return (isFast(run) || text.length >= SHORTEST_BARCODE) && !/[.,]/.test(plain(text))
}

/**
 * Takes a key, or what came at once; false where the browser is to write it into the field. The first keys of a code may have gone
 * to a popup, or to a field that has lost the focus since: then the whole code is written where the next one comes.
 */
function take(text: string, at: number, field?: HTMLTextAreaElement): boolean {
  const pause = at - run.last
  if (pause >= (run.isCode ? HANGS : NEXT_KEY)) run = begin()
  const isFirst = run.text === ''
  const isTaken = isCovered(field)
  run.fast += !isFirst && pause < SCANNED ? text.length : text.length - 1
  run.text += text
  run.last = at
  if (!run.isCode && isCode(run)) {
    run.isCode = true
    for (const undo of run.undo.reverse()) undo?.()
  }
  const isNative = !isTaken && (isFirst || field === run.field)
  run.field = isNative ? field : undefined
  if (!run.isCode && isTaken) give(text)
  if (!run.isCode || isNative) return isTaken
  if (field) put(field, run.text)
  return true
}

function put(field: HTMLTextAreaElement, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Writes as the browser would: what is selected goes. */
function insert(field: HTMLTextAreaElement, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Takes an Enter, unless it ends a code. One right after another confirms nothing: it could be a popup that nobody has seen yet. */
function enter(at: number, field?: HTMLTextAreaElement, repeats = false): boolean {
  const { text, last, bounces, fast } = run
  const isTaken = isCovered(field)
  const endsCode = isScanning(at)
  const isBounce = !text && at - last < bounces
  // what was typed before a code and not confirmed would stick to it; a short one may itself be the rest of what somebody types
  const stuck = endsCode && field?.value.endsWith(text) ? plain(field.value.slice(0, -text.length)) : ''
  const isStray = stuck !== '' && (isForMissed(stuck) || (isFast(run) && text.length >= SHORTEST_BARCODE))
  if (endsCode && field && (isStray || field !== run.field)) put(field, text)
  if (isBounce) run.last = at
  // who scans over a popup has seen it, and may confirm at once what he typed there before
  else run = begin(at, endsCode && keypadAbove() ? CLOSE : NEXT_KEY)
  if (endsCode) {
    if (read(text, 2 * fast >= text.length)) return false
    if (field) put(field, '')
    return true
  }
  if (isBounce || repeats) return true
  if (isTaken) return taker()?.press('enter') !== false || isBeneath(field)
  if (!field?.value) return false
  // it can still be read there; another Enter looks it up, and the next code takes its place
  if (isForMissed(plain(field.value))) field.select()
  else {
    // the popup of a tapped line may be on its way: nobody confirms a figure there unseen
    if (overlay.masks.length === 0 || !field.matches('[data-beneath]')) return false
    toastFailure(`未录入${field.value}`, CODES_STAND)
    put(field, '')
  }
  return true
}

/** A field in which scanned codes arrive. Any other has its keys to itself, and so has this one once it was tapped. */
function scannersField(target: EventTarget | null): HTMLTextAreaElement | undefined {
  const field = takesText(target) ? (target as HTMLTextAreaElement) : undefined
  return field?.inputMode === 'none' ? field : undefined
}

/** The key whose text the field is about to get. */
let keyed = ''

claims.touch = touched
claims.key = event => {
  const { key, target, timeStamp: at, repeat } = event
  const field = scannersField(target)
  const isOurs = field ?? (!takesText(target) && taker())
  if (!isOurs || event.isComposing || event.keyCode === 229) return false
  // the browser's own, such as Ctrl and 0. AltGr counts as Ctrl and Alt, and some scanners press Alt with every key
  if (event.metaKey || (event.ctrlKey && !event.altKey)) return false
  let isTaken = isCovered(field)
  if (key === 'Enter') isTaken = enter(at, field, repeat)
  else if (key === 'Backspace') {
    // no scanner takes anything back
    run = begin(at)
    taker()?.press('delete')
  } else if (key.length > 1) return false
  // one that is held down counts once
  else if (!repeat) isTaken = take(key, at, field)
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
  const isTaken = isCovered(field)
  // a code that comes with its line break has to stand in the field before that ends it
  const isWritten = isTaken || (!isComposed && /[\r\n]/.test(data))
  if (isWritten) event.preventDefault()
  if (isTaken && isComposed) put(field, '')
  for (const part of data.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []) {
    if (/[\r\n]/.test(part) ? enter(at, field) : take(part, at, field)) event.preventDefault()
    else if (isWritten) {
      // the field has seen the end of a composed code already
      if (isComposed) put(field, '')
      else insert(field, part)
    }
  }
}

/** Whether a code is coming in. */
export const isScanning = (at = performance.now()): boolean => run.isCode && at - run.last < HANGS

/**
 * What stays in a scanner's field when something opens over it: a code that is coming in. A figure that was just typed is for the
 * popup that has been on its way. Anything older would stick to the next code.
 */
export function staysBeneath(text: string): string {
  if (isScanning()) return text
  if (performance.now() - run.last < HANGS) give(text)
  return ''
}

/**
 * Waits until the last keys are known to be a figure or a code: whoever confirms a figure by a tap may do so while the next
 * code comes in, whose first keys stand in the figure.
 * In a `pause` of that length even a slow scanner would have gone on.
 */
export async function keysKnown(pause = CLOSE): Promise<void> {
  const isOpen = () => run.text && !run.isCode && performance.now() - run.last < pause
  while (isOpen()) await new Promise(resolve => setTimeout(resolve, 10))
}
