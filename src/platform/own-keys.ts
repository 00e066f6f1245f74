import { isScreenCoveredByDialog } from './dialogs'
import { KeyRun, MAX_PAUSE_IN_CODE, normalizeNumber, USUAL_KEY_PAUSE } from './key-run'
import { overlay, toastFailure } from './overlay'
import {
  findOrCreateScan,
  getKeypadOfTopDialog,
  getReceiverOfTypedKeys,
  markAsNotFoundIfScanned,
  markScreenAsSeen,
  markScreenAsTouched,
  registerCodeUnlessRepeated,
  reportNumberOfUnknownCode,
} from './scans'
import { isTextField, MAX_KEY_PAUSE, scanHandlers } from './stray-scans'
import { addToUnknownCodes, CODE_MESSAGE_TIME } from './unknown-codes'

/*
 * Handles the number keys of the device and the codes of its scanner. Both arrive in the same field, as key events or as text from an input
 * method. Keys that follow each other without a long pause belong together. They count as a typed number until their length or speed shows
 * that they are a code:
 * 1. Typed number: Each key goes to the open popup, or is stored with the last scanned code (see `scans.ts`). If neither takes numbers, the
 *    browser writes the key into the scan field.
 * 2. Code, once `KeyRun` recognizes it: The keys are taken back from the popup or the last scanned code, and the whole code is written into
 *    the scan field.
 * 3. Enter confirms the number, or makes the scan field submit the code.
 */

type Field = HTMLTextAreaElement

/**
 * What the functions for keys return:
 * - `handled`: The key needs no further handling.
 * - `passOn`: The browser writes or deletes the character in the field. After an Enter, the field submits its text.
 */
type KeyResult = 'handled' | 'passOn'

/** The keys that have arrived since the last long pause, Enter or Backspace, together with the places that have received them so far. */
class IncomingKeys extends KeyRun {
  /** The field that contains all of these keys. Undefined as soon as a key goes elsewhere. */
  field: Field | undefined
  /** Functions that take back the digits that a popup or the last scanned code has received. */
  private undoActions: (() => void)[] = []

  /** How long after the previous Enter another one is ignored, in milliseconds, if no key has arrived in between. */
  readonly ignoredEnterTime: number

  /** `lastKeyAt` is the time of the Enter or Backspace that came before these keys. */
  constructor({ lastKeyAt = Number.NEGATIVE_INFINITY, ignoredEnterTime = 0 } = {}) {
    super()
    this.lastKeyAt = lastKeyAt
    this.ignoredEnterTime = ignoredEnterTime
  }

  /** Updates `field`. Called before each key, with the field that receives the key. */
  updateField(receivingField?: Field): void {
    const isFirstKey = this.text === ''
    if (isFirstKey) this.field = receivingField
    else if (this.field !== receivingField) this.field = undefined
  }

  /**
   * Sends the digits and decimal points of a text to the last scanned code if they belong to it, or else to the open popup. They are taken
   * back if they turn out to be the start of a code.
   */
  sendDigitsToPopupOrScan(text: string): void {
    for (const key of normalizeNumber(text)) {
      const receiver = getReceiverOfTypedKeys()
      if (!receiver || !/[\d.]/.test(key)) continue
      this.undoActions.push(receiver.createUndoAction())
      receiver.press(key)
    }
  }
  takeBackDigitsFromPopupOrScan(): void {
    for (const undo of this.undoActions.reverse()) undo()
  }

  /** Whether an Enter at `time` is the second one of a double press, or the line feed after a scanner's carriage return. */
  isRepeatedEnter(time: number): boolean {
    return this.text === '' && time - this.lastKeyAt < this.ignoredEnterTime
  }

  /**
   * Whether this finished code was scanned and not typed. Some scanners pause before the Enter, so its time doesn't matter here. Digits
   * alone count as scanned even if they came slowly, because hardly anybody types so many digits without a pause.
   */
  get isScannedCode(): boolean {
    return this.isFromScanner(this.lastKeyAt) || /^\d+$/.test(this.text)
  }
}

let incomingKeys = new IncomingKeys()

export const isReceivingScannedCode = (): boolean => incomingKeys.isCodeArriving(performance.now())

const isCoveredByDialog = (field?: Field) => isScreenCoveredByDialog() && !field?.closest('[role=dialog]')
/** Whether typed text currently goes into the field. If not, the field still accepts scanned codes. */
const acceptsTypedText = (field?: Field) => getReceiverOfTypedKeys() === undefined && !isCoveredByDialog(field)

function setFieldText(field: Field, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Inserts text as the browser would, replacing the selection. */
function insertText(field: Field, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

// ---- characters ----

/** Handles a key, or several characters that arrived at once. They are part of a typed number or of a scanned code. */
function handleTypedText(text: string, time: number, field?: Field): KeyResult {
  // after a long pause, a new number or code starts
  if (!incomingKeys.isKeyPartOfRun(time)) incomingKeys = new IncomingKeys()

  const isForField = acceptsTypedText(field)
  incomingKeys.updateField(isForField ? field : undefined)

  const wasCode = incomingKeys.isCode
  incomingKeys.addTypedCharacters(text, time)
  if (incomingKeys.isCode) {
    // the earlier characters looked like a typed number, so the popup or the last scanned code may have received them
    if (!wasCode) incomingKeys.takeBackDigitsFromPopupOrScan()
    return writeCodeIntoField(field)
  }

  // so far, the keys look like a typed number
  if (isForField) return 'passOn'
  incomingKeys.sendDigitsToPopupOrScan(text)
  return 'handled'
}

/** Makes the field contain all characters of the code that is arriving. */
function writeCodeIntoField(field?: Field): KeyResult {
  // without a field, the code is only reported when its Enter arrives
  if (!field) return 'handled'

  // the browser only has to add the new characters
  const hasEarlierCharacters = field === incomingKeys.field
  if (hasEarlierCharacters) return 'passOn'

  // a popup, the last scanned code or another field has received the earlier characters
  setFieldText(field, incomingKeys.text)
  return 'handled'
}

// ---- Enter ----

/** Handles an Enter: submits the code that has just arrived, or confirms the typed number. */
function handleEnter(time: number, field?: Field, isHeldDown = false): KeyResult {
  const finishedKeys = incomingKeys
  if (finishedKeys.isRepeatedEnter(time)) {
    // ignore this Enter, and also the next one if it follows as quickly
    incomingKeys = new IncomingKeys({ lastKeyAt: time, ignoredEnterTime: finishedKeys.ignoredEnterTime })
    return 'handled'
  }

  const endsCode = finishedKeys.isCodeArriving(time)
  // the next key starts a new number or code
  incomingKeys = new IncomingKeys({ lastKeyAt: time, ignoredEnterTime: getIgnoredEnterTime(endsCode) })

  if (endsCode && field) return finishCodeInField(field, finishedKeys, time)
  if (endsCode) return finishCodeWithoutField(finishedKeys)
  // a key that is held down counts once
  if (isHeldDown) return 'handled'
  if (acceptsTypedText(field)) return submitTypedText(field)
  return confirmTypedNumber(field)
}

/**
 * Returns how long to ignore a second Enter after this one, in milliseconds. Scanners may send Enter twice, and users may press it twice.
 * The second one would confirm a popup that has just opened, before the user has seen the popup.
 */
function getIgnoredEnterTime(endsCode: boolean): number {
  // If a popup was already open during the scan, the user may soon confirm a number in it. So only wait for a second Enter of the scanner.
  const wasScannedOverPopup = endsCode && getKeypadOfTopDialog() !== undefined
  return wasScannedOverPopup ? USUAL_KEY_PAUSE : MAX_KEY_PAUSE
}

/**
 * Registers a code that arrived while no field accepts codes. The code is marked as not found, so that the next typed number belongs to it
 * and doesn't go to the open popup.
 */
function finishCodeWithoutField(keys: IncomingKeys): KeyResult {
  const code = keys.text.trim()
  const isNew = registerCodeUnlessRepeated(code, { isScanned: keys.isScannedCode })
  if (isNew) markAsNotFoundIfScanned(code)
  // `reportCodeOutsideFields` gets this Enter next, and tells the user that the code wasn't entered
  return 'passOn'
}

/**
 * Makes the field contain only the code that has just ended, and registers the code. The field then submits the code. But if the scanner's
 * trigger was pulled twice, the field is cleared instead.
 */
function finishCodeInField(field: Field, keys: IncomingKeys, enterTime: number): KeyResult {
  // a field that has received all keys of the code may still contain a typed number in front of them
  const hasReceivedAllKeys = field === keys.field
  if (hasReceivedAllKeys) removeNumberBeforeCode(field, keys, enterTime)
  else setFieldText(field, keys.text)

  const code = field.value.trim()
  const isNew = registerCodeUnlessRepeated(code, { isScanned: keys.isScannedCode, firstKeyAt: keys.startedAt })
  if (isNew) return 'passOn'
  setFieldText(field, '')
  return 'handled'
}

/**
 * If the field still contains an unconfirmed number in front of a code, removes the number: after a typed 5, "56901234567892" becomes
 * "6901234567892". But if the user may have typed both as one code, and the number doesn't belong to an earlier code, keeps it.
 */
function removeNumberBeforeCode(field: Field, keys: IncomingKeys, enterTime: number): void {
  if (!field.value.endsWith(keys.text)) return
  const number = normalizeNumber(field.value.slice(0, -keys.text.length))
  if (!number) return

  // if the code before this one wasn't found, the number belongs to that code, and the user now sees both in a message
  const belongsToEarlierCode = reportNumberOfUnknownCode(number)
  if (belongsToEarlierCode || keys.isFromScanner(enterTime)) setFieldText(field, keys.text)
}

/** Confirms the number in the open popup or after the last scanned code. */
function confirmTypedNumber(field?: Field): KeyResult {
  const isIgnored = getReceiverOfTypedKeys()?.press('enter') === 'ignored'
  // a field beneath a dialog must not submit its text
  return isIgnored && !isCoveredByDialog(field) ? 'passOn' : 'handled'
}

/** Handles an Enter after text that the user typed into the field while no popup was open. Usually, the field submits the text. */
function submitTypedText(field?: Field): KeyResult {
  if (!field?.value) return 'passOn'

  const belongedToUnknownCode = reportNumberOfUnknownCode(normalizeNumber(field.value))
  if (belongedToUnknownCode) {
    // keep the number, but select it: another Enter looks it up as a code, and the next scan replaces it
    field.select()
    return 'handled'
  }

  // the user may have tapped a line whose popup is still loading
  const mayPopupOpen = overlay.spinners.length > 0 && field.matches('[data-opens-popups]')
  if (mayPopupOpen) {
    dropTextBeforePopupOpens(field)
    return 'handled'
  }

  const isNew = registerCodeUnlessRepeated(field.value.trim(), { isScanned: false })
  return isNew ? 'passOn' : 'handled'
}

/** Drops a typed number, because it must not be confirmed in a popup that the user hasn't seen yet. */
function dropTextBeforePopupOpens(field: Field): void {
  toastFailure(`未录入${field.value}`, CODE_MESSAGE_TIME)
  setFieldText(field, '')
}

// ---- Backspace ----

function handleBackspace(time: number, field?: Field): KeyResult {
  // scanners never send Backspace, so the keys before it weren't part of a code
  incomingKeys = new IncomingKeys({ lastKeyAt: time })

  const receiver = getReceiverOfTypedKeys()
  if (receiver) {
    const result = receiver.press('delete')
    if (result !== 'ignored') return 'handled'
  } else if (!field?.value) {
    // Backspace has nothing to delete, so the user must be looking at the screen
    markScreenAsSeen()
  }

  // text in a field beneath a dialog must not be deleted
  return isCoveredByDialog(field) ? 'handled' : 'passOn'
}

// ---- key events ----

/**
 * Returns the element if it is a scan field. Returns undefined if the user has tapped the field to type there, which changes its
 * `inputMode` to open the phone's keyboard: the field then handles its keys itself.
 */
function getScanField(target: EventTarget | null): Field | undefined {
  const field = isTextField(target) ? (target as Field) : undefined
  return field?.inputMode === 'none' ? field : undefined
}

/** The last key that was passed on to the browser. The same text follows in an input event, which must be ignored. */
let lastKeyPassedOn = ''

scanHandlers.handleKey = event => {
  const { key, target } = event
  const field = getScanField(target)
  const isForPopupOrScan = !isTextField(target) && getReceiverOfTypedKeys() !== undefined
  if (!field && !isForPopupOrScan) return false

  const isComposing = event.isComposing || event.keyCode === 229
  // Leave shortcuts such as Ctrl+0 to the browser. Keys with Alt aren't shortcuts: some scanners hold Alt for every key, and browsers
  // report AltGr as Ctrl+Alt.
  const isShortcut = event.metaKey || (event.ctrlKey && !event.altKey)
  const isOtherKey = key.length > 1 && key !== 'Enter' && key !== 'Backspace'
  if (isComposing || isShortcut || isOtherKey) return false

  const isHandled = handleEnterBackspaceOrCharacter(event, field) === 'handled'
  lastKeyPassedOn = isHandled ? '' : key
  if (!isHandled) return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

function handleEnterBackspaceOrCharacter({ key, timeStamp, repeat }: KeyboardEvent, field?: Field): KeyResult {
  if (key === 'Enter') return handleEnter(timeStamp, field, repeat)
  if (key === 'Backspace') return handleBackspace(timeStamp, field)

  // a popup gets a digit only once if its key is held down, but the browser repeats the digit in the field
  if (repeat) return acceptsTypedText(field) ? 'passOn' : 'handled'
  return handleTypedText(key, timeStamp, field)
}

// ---- text without key events ----

/** Handles text that arrives without key events: many scanners, and some device keys, type through the phone's input method. */
export function handleTextWithoutKeyEvents(event: InputEvent | CompositionEvent): void {
  const { data, timeStamp } = event
  const field = getScanField(event.target)
  const hasKeyEvent = data === lastKeyPassedOn
  lastKeyPassedOn = ''
  // Ignore events that can't be cancelled: an input method is still composing their text, and sends the same text again at the end.
  if (!field || !data || !event.cancelable || hasKeyEvent) return

  const textsAndLineBreaks = data.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []
  if (event.type === 'compositionend') handleComposedText(textsAndLineBreaks, timeStamp, field)
  else handleTextBeforeInsertion(event, textsAndLineBreaks, timeStamp, field)
}

/**
 * Handles text that an input method has composed. The browser has already written the text into the field. If the text contains a line
 * break, the field has also submitted it.
 */
function handleComposedText(textsAndLineBreaks: readonly string[], time: number, field: Field): void {
  const isForField = acceptsTypedText(field)
  // typed text doesn't belong in the field now, for example because a popup receives it
  if (!isForField) setFieldText(field, '')

  for (const part of textsAndLineBreaks) {
    const result = handleTextOrLineBreak(part, time, field)
    // `handleEnter` has written a code into the field again, so that the field submits it. But the field has already submitted this code,
    // when the browser wrote the line break. So remove the code.
    const isCodeInFieldAgain = !isForField && result === 'passOn'
    if (isCodeInFieldAgain) setFieldText(field, '')
  }
}

/**
 * Handles text that the browser is about to write into the field. Usually, the browser does so. But if the text contains a line break, or
 * if typed text doesn't go into the field, this function inserts what belongs there.
 */
function handleTextBeforeInsertion(
  event: Event,
  textsAndLineBreaks: readonly string[],
  time: number,
  field: Field,
): void {
  const isForField = acceptsTypedText(field)
  // a line break submits the field's text, so the whole code has to be in the field before it
  const hasLineBreak = textsAndLineBreaks.some(part => /[\r\n]/.test(part))
  const insertsTextItself = hasLineBreak || !isForField
  if (insertsTextItself) event.preventDefault()

  for (const part of textsAndLineBreaks) {
    const result = handleTextOrLineBreak(part, time, field)
    if (result === 'handled') event.preventDefault()
    else if (insertsTextItself) insertText(field, part)
  }
}

/** Handles a line break like an Enter, and other text like typed keys. */
function handleTextOrLineBreak(part: string, time: number, field: Field): KeyResult {
  if (/[\r\n]/.test(part)) return handleEnter(time, field)
  return handleTypedText(part, time, field)
}

// ---- pasted text ----

/**
 * Handles a pasted list of codes. The last code is submitted even if no line break follows it. Numbers that are typed next don't belong to
 * that code, because a user who pastes codes is looking at the screen.
 */
export function submitPastedCodes(event: ClipboardEvent): void {
  // read the clipboard, because some browsers remove the line breaks when they insert the text
  const lines = event.clipboardData?.getData('text').split(/[\r\n]+/) ?? []
  if (lines.length < 2) return
  event.preventDefault()

  const field = event.target as Field
  // a list that is pasted into the field of a dialog may contain locations, any other list contains products
  const areProducts = !field.closest('[role=dialog]')
  const codes = new Set(lines.map(line => line.trim()).filter(Boolean))
  for (const code of codes) {
    // skip a code that was scanned just before
    const isNew = registerCodeUnlessRepeated(code, { isScanned: true })
    if (!isNew) continue

    findOrCreateScan(code).isProductCode = areProducts
    // the line break makes the field submit the code
    setFieldText(field, `${code}\n`)
  }
  markScreenAsSeen()
}

// ---- functions that other files call ----

/**
 * Called when a dialog has opened or closed over the scan field. A number that was just typed into the field goes to the last scanned code
 * if it belongs to that code, or else to the popup that has opened. If neither takes the number, it is dropped.
 *
 * Returns the text to keep in the field: a code that is still arriving, or else an empty text, so that the next code isn't appended to old
 * text.
 */
export function moveTypedNumberToPopup(fieldText: string): string {
  if (isReceivingScannedCode()) return fieldText
  const isJustTyped = performance.now() - incomingKeys.lastKeyAt < MAX_PAUSE_IN_CODE
  if (isJustTyped) incomingKeys.sendDigitsToPopupOrScan(fieldText)
  return ''
}

/**
 * Waits until it is clear whether the last keys are a number or the start of a code. The keys are a number if no other key follows for
 * `pause` milliseconds. Without this wait, a user who confirms a number with a tap could also store the first digits of the next code.
 */
export async function waitForTypingPause(pause = USUAL_KEY_PAUSE): Promise<void> {
  const canStillBecomeCode = () =>
    incomingKeys.text && !incomingKeys.isCode && performance.now() - incomingKeys.lastKeyAt < pause
  while (canStillBecomeCode()) await new Promise(resolve => setTimeout(resolve, 10))
}

scanHandlers.markScreenAsTouched = markScreenAsTouched
scanHandlers.moveToScanField = code => {
  const field = document.querySelector<Field>('[data-opens-popups]')
  if (!field) return false
  const isNew = registerCodeUnlessRepeated(code, { isScanned: true })
  setFieldText(field, isNew ? `${code}\n` : '')
  return true
}
scanHandlers.addToUnknownCodes = code => addToUnknownCodes('未录入', code)
