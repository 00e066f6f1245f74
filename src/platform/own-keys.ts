import { isOverlaid } from './dialogs'
import { CLOSE, HANGS, KeyRun, plain } from './key-run'
import { CODES_STAND, note } from './missed-codes'
import { overlay, toastFailure } from './overlay'
import { isForMissed, keypadAbove, look, read, scanOf, taker, touched, unknown } from './scans'
import { claims, NEXT_KEY, takesText } from './stray-scans'

/*
 * The device's own keys and a scanner's codes come to the same field, as keys (`claims.key`) or through an input method (`textCame`).
 * Each key goes where a figure's would, until its run turns out to be a code: then all of it is taken back from there, and stands in
 * the field, whose Enter hands it on. `KeyRun` says what is a code, and `scans.ts` who gets the figures.
 */

type Field = HTMLTextAreaElement

let run = new KeyRun()
/** Take the run's keys back from what lay above the field. */
let undo: (() => void)[] = []
/** The field into which the browser has written all of the run. */
let written: Field | undefined

/** An Enter that comes so soon after the last one is the second half of a double press, or of CR and LF. */
let bounces = 0

function begin(at: number): void {
  run = new KeyRun()
  run.last = at
  undo = []
  written = undefined
}

/** Whether something lies above a scanner's field. */
const isBeneath = (field?: Field) => isOverlaid() && !field?.closest('[role=dialog]')
/** Whether the field gets nothing but codes. */
const isCovered = (field?: Field) => taker() !== undefined || isBeneath(field)

function put(field: Field, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Writes as the browser would: what is selected goes. */
function insert(field: Field, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** What a figure's keys do above the field. */
function give(text: string): void {
  for (const key of plain(text)) {
    const above = taker()
    if (!above || !/[\d.]/.test(key)) continue
    undo.push(above.remember())
    above.press(key)
  }
}

/** Takes a key, or what came at once; false where the browser is to write it into the field. */
function take(text: string, at: number, field?: Field): boolean {
  if (!run.takes(at)) begin(at)
  const isTaken = isCovered(field)
  const isWritten = !isTaken && (run.text === '' || field === written)
  const wasCode = run.isCode
  run.add(text, at)
  written = isWritten ? field : undefined
  if (run.isCode && !wasCode) for (const back of undo.reverse()) back()
  if (!run.isCode && isTaken) give(text)
  if (!run.isCode || isWritten) return isTaken
  // its first keys have gone to a popup, or to a field that has lost the focus since
  if (field) put(field, run.text)
  return true
}

/** Takes an Enter; false where it is for the field itself, which hands its text on. */
function enter(at: number, field?: Field, repeats = false): boolean {
  const ended = run
  const isWritten = field === written
  const endsCode = isScanning(at)
  const isBounce = !ended.text && at - ended.last < bounces
  begin(at)
  // nobody confirms a popup that he hasn't seen yet; who scans over one has, and may go on with what he typed there before
  if (!isBounce) bounces = endsCode && keypadAbove() ? CLOSE : NEXT_KEY
  if (endsCode) return endCode(ended, at, isWritten, field)
  if (isBounce || repeats) return true
  if (isCovered(field)) return taker()?.press('enter') !== false || isBeneath(field)
  return field?.value ? confirm(field) : false
}

/** A code is whole; false where the field is to hand it on. */
function endCode(ended: KeyRun, at: number, isWritten: boolean, field?: Field): boolean {
  const { text } = ended
  const isScan = ended.isScan(at)
  // some scanners take their time before the Enter, and people who type so many digits without a pause are rarer than slow ones
  const isScanned = ended.isScan(ended.last) || /^\d+$/.test(text)
  if (!field) {
    // nobody here takes codes: what is typed for it isn't for the open popup
    if (read(text.trim(), isScanned)) unknown(text.trim())
    return false
  }
  // what was typed before a code and not confirmed would stick to it; a short one may itself be the rest of what somebody types
  const before = field.value.endsWith(text) ? plain(field.value.slice(0, -text.length)) : ''
  if (!isWritten || (before && (isForMissed(before) || isScan))) put(field, text)
  if (read(field.value.trim(), isScanned, ended.from)) return false
  put(field, '')
  return true
}

/** Somebody confirms what he has typed where nothing stands open; false where the field is to hand it on. */
function confirm(field: Field): boolean {
  // it can still be read there; another Enter looks it up, and the next code takes its place
  if (isForMissed(plain(field.value))) field.select()
  // the popup of a tapped line may be on its way: nobody confirms a figure there unseen
  else if (overlay.masks.length > 0 && field.matches('[data-beneath]')) {
    toastFailure(`未录入${field.value}`, CODES_STAND)
    put(field, '')
  } else return !read(field.value.trim(), false)
  return true
}

/** Takes a key back; false where the browser is to do so in the field. */
function takeBack(at: number, field?: Field): boolean {
  // no scanner takes anything back
  begin(at)
  bounces = 0
  const above = taker()
  if (above && above.press('delete') !== false) return true
  // nor does who doesn't look, where there is nothing
  if (!above && !field?.value) look()
  return isBeneath(field)
}

/** A field in which scanned codes arrive. Any other has its keys to itself, and so has this one once it was tapped. */
function scannersField(target: EventTarget | null): Field | undefined {
  const field = takesText(target) ? (target as Field) : undefined
  return field?.inputMode === 'none' ? field : undefined
}

claims.touch = touched
claims.code = code => {
  const field = document.querySelector<Field>('[data-beneath]')
  if (field) put(field, read(code, true) ? `${code}\n` : '')
  return field !== null
}
claims.lost = code => note('未录入', code)
/** The key whose text the field is about to get. */
let keyed = ''
claims.key = event => {
  const { key, target, timeStamp: at, repeat } = event
  const field = scannersField(target)
  const isOurs = field ?? (!takesText(target) && taker())
  if (!isOurs || event.isComposing || event.keyCode === 229) return false
  // the browser's own, such as Ctrl and 0. AltGr counts as Ctrl and Alt, and some scanners press Alt with every key
  if (event.metaKey || (event.ctrlKey && !event.altKey)) return false
  let isTaken = isCovered(field)
  if (key === 'Enter') isTaken = enter(at, field, repeat)
  else if (key === 'Backspace') isTaken = takeBack(at, field)
  else if (key.length > 1) return false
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
  const isPut = isTaken || (!isComposed && /[\r\n]/.test(data))
  if (isPut) event.preventDefault()
  if (isTaken && isComposed) put(field, '')
  for (const part of data.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []) {
    if (/[\r\n]/.test(part) ? enter(at, field) : take(part, at, field)) event.preventDefault()
    else if (isPut) {
      // the field has seen the end of a composed code already
      if (isComposed) put(field, '')
      else insert(field, part)
    }
  }
}

/**
 * A pasted list: nothing more comes of it, so that its last code is as whole as the others. Who has chosen it looks, and types for what
 * he sees.
 */
export function listCame(event: ClipboardEvent): void {
  // some browsers tell the line breaks only here
  const lines = event.clipboardData?.getData('text').split(/[\r\n]+/) ?? []
  if (lines.length < 2) return
  event.preventDefault()
  const field = event.target as Field
  for (const code of new Set(lines.map(line => line.trim()).filter(Boolean))) {
    if (!read(code, true)) continue
    scanOf(code).namesGoods = !field.closest('[role=dialog]')
    put(field, `${code}\n`)
  }
  look()
}

/** Whether a code is coming in. */
export const isScanning = (at = performance.now()): boolean => run.isCode && run.takes(at)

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
