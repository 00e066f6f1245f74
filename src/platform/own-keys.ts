import { isOverlaid } from './dialogs'
import { CLOSE, HANGS, KeyRun, plain } from './key-run'
import { CODES_STAND, note } from './missed-codes'
import { overlay, toastFailure } from './overlay'
import { isForMissed, keypadAbove, look, read, scanOf, taker, touched, unknown } from './scans'
import { claims, NEXT_KEY, takesText } from './stray-scans'

/*
 * The device's number keys and a scanner's codes arrive in the same field, either as key events or as text from an input method. At
 * first, each key is treated as part of a number and goes to the open popup. Once the keys turn out to be a code, they are undone in the
 * popup and written into the scan field, which submits the code on Enter. `KeyRun` tells codes from numbers, and `scans.ts` decides who
 * receives the numbers.
 */

type Field = HTMLTextAreaElement

let run = new KeyRun()
/** Functions that undo the keys of the current run in the popup that received them. */
let undo: (() => void)[] = []
/** The field that contains the whole current run because the browser has written its keys there. */
let written: Field | undefined

/** A second Enter within this time (ms) is ignored: it comes from a double press, or from a scanner that sends CR and LF. */
let bounces = 0

function begin(at: number): void {
  run = new KeyRun()
  run.last = at
  undo = []
  written = undefined
}

/** Whether a dialog lies over this scan field. */
const isBeneath = (field?: Field) => isOverlaid() && !field?.closest('[role=dialog]')
/** Whether the field accepts only scanned codes at the moment, because typed numbers go elsewhere. */
const isCovered = (field?: Field) => taker() !== undefined || isBeneath(field)

function put(field: Field, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Inserts text as the browser would, replacing the selection. */
function insert(field: Field, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Sends the digits and decimal points of a text to the popup or code that takes typed numbers. */
function give(text: string): void {
  for (const key of plain(text)) {
    const above = taker()
    if (!above || !/[\d.]/.test(key)) continue
    undo.push(above.remember())
    above.press(key)
  }
}

/** Handles a typed key, or text that arrived at once. Returns false if the browser should write it into the field. */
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
  // the first keys of the code went to a popup, or to a field that has lost the focus since
  if (field) put(field, run.text)
  return true
}

/** Handles an Enter. Returns false if the field should handle the key itself and submit its text. */
function enter(at: number, field?: Field, repeats = false): boolean {
  const ended = run
  const isWritten = field === written
  const endsCode = isScanning(at)
  const isBounce = !ended.text && at - ended.last < bounces
  begin(at)
  // A scan may open a popup, and a second Enter from the scanner must not confirm it before the user has seen it. If a popup is already
  // open, the user may want to confirm the number that they typed there before the scan, so the time is shorter.
  if (!isBounce) bounces = endsCode && keypadAbove() ? CLOSE : NEXT_KEY
  if (endsCode) return endCode(ended, at, isWritten, field)
  if (isBounce || repeats) return true
  if (isCovered(field)) return taker()?.press('enter') !== false || isBeneath(field)
  return field?.value ? confirm(field) : false
}

/** Handles the Enter that ends a code. Returns false if the field should submit the code. */
function endCode(ended: KeyRun, at: number, isWritten: boolean, field?: Field): boolean {
  const { text } = ended
  const isScan = ended.isScan(at)
  // Some scanners pause before the Enter, so its time doesn't count here. And so many digits without a pause come from a slow scanner more
  // often than from a person.
  const isScanned = ended.isScan(ended.last) || /^\d+$/.test(text)
  if (!field) {
    // no field here accepts codes: mark the code as not found, so that a number typed for it doesn't go to the open popup
    if (read(text.trim(), isScanned)) unknown(text.trim())
    return false
  }
  // An unconfirmed number in front of a scanned code must not become part of the code. But if the code came slowly, it may be the rest of
  // what the user is typing, so keep both.
  const before = field.value.endsWith(text) ? plain(field.value.slice(0, -text.length)) : ''
  if (!isWritten || (before && (isForMissed(before) || isScan))) put(field, text)
  if (read(field.value.trim(), isScanned, ended.from)) return false
  put(field, '')
  return true
}

/** Handles an Enter after text that the user typed while no popup was open. Returns false if the field should submit the text. */
function confirm(field: Field): boolean {
  // The number was meant for a code that wasn't found. The user can still read it, look it up with another Enter, or scan over it.
  if (isForMissed(plain(field.value))) field.select()
  // the popup of a tapped line may be about to open: the number must not be confirmed there before the user has seen it
  else if (overlay.masks.length > 0 && field.matches('[data-beneath]')) {
    toastFailure(`未录入${field.value}`, CODES_STAND)
    put(field, '')
  } else return !read(field.value.trim(), false)
  return true
}

/** Handles Backspace. Returns false if the browser should delete the character in the field. */
function takeBack(at: number, field?: Field): boolean {
  // scanners never send Backspace, so the keys before it aren't part of a code
  begin(at)
  bounces = 0
  const above = taker()
  if (above && above.press('delete') !== false) return true
  // with nothing to delete, the user must be looking at the screen
  if (!above && !field?.value) look()
  return isBeneath(field)
}

/** Returns the element if it is a field for scanned codes. Once the user has tapped such a field to type, it handles its own keys. */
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
/** The last key that was left to the browser. Its text follows in an input event, which must then be ignored. */
let keyed = ''
claims.key = event => {
  const { key, target, timeStamp: at, repeat } = event
  const field = scannersField(target)
  const isOurs = field ?? (!takesText(target) && taker())
  if (!isOurs || event.isComposing || event.keyCode === 229) return false
  // leave shortcuts such as Ctrl+0 to the browser. AltGr counts as Ctrl+Alt, and some scanners hold Alt for every key
  if (event.metaKey || (event.ctrlKey && !event.altKey)) return false
  let isTaken = isCovered(field)
  if (key === 'Enter') isTaken = enter(at, field, repeat)
  else if (key === 'Backspace') isTaken = takeBack(at, field)
  else if (key.length > 1) return false
  // a key that is held down counts once
  else if (!repeat) isTaken = take(key, at, field)
  keyed = isTaken ? '' : key
  if (!isTaken) return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

/** Handles text that arrives without key events: many scanners, and some device keys, type through the phone's input method. */
export function textCame(event: InputEvent | CompositionEvent): void {
  const { data, type, timeStamp: at } = event
  const field = scannersField(event.target)
  const isKnown = data === keyed
  keyed = ''
  // text that is still being composed comes again when the composition ends
  if (!field || !data || !event.cancelable || isKnown) return
  const isComposed = type === 'compositionend'
  const isTaken = isCovered(field)
  // a code that ends in a line break has to be in the field before the line break submits it
  const isPut = isTaken || (!isComposed && /[\r\n]/.test(data))
  if (isPut) event.preventDefault()
  if (isTaken && isComposed) put(field, '')
  for (const part of data.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []) {
    if (/[\r\n]/.test(part) ? enter(at, field) : take(part, at, field)) event.preventDefault()
    else if (isPut) {
      // the field has already submitted a composed code that ended in a line break
      if (isComposed) put(field, '')
      else insert(field, part)
    }
  }
}

/**
 * Handles a pasted list of codes. Its last code is complete even without a line break. A user who pastes a list is looking at the screen,
 * so the keys typed next go to what they see.
 */
export function listCame(event: ClipboardEvent): void {
  // some browsers keep the line breaks only in the clipboard data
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

/** Whether a scanner is sending a code at the moment. */
export const isScanning = (at = performance.now()): boolean => run.isCode && run.takes(at)

/**
 * Returns the text that stays in the scan field when a dialog opens over it: only a code that is still arriving. A number that was just
 * typed goes to the new popup. Older text is dropped, or the next code would be appended to it.
 */
export function staysBeneath(text: string): string {
  if (isScanning()) return text
  if (performance.now() - run.last < HANGS) give(text)
  return ''
}

/**
 * Waits until it is clear whether the last keys are a number or the start of a code. Otherwise, users who confirm a number with a tap
 * while the next code is arriving would store the code's first digits as part of the number. If no key follows for `pause` milliseconds,
 * the keys are a number.
 */
export async function keysKnown(pause = CLOSE): Promise<void> {
  const isOpen = () => run.text && !run.isCode && performance.now() - run.last < pause
  while (isOpen()) await new Promise(resolve => setTimeout(resolve, 10))
}
