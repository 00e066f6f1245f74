import { isScreenCoveredByDialog } from './dialogs'
import { KeyRun, MAX_PAUSE_IN_CODE, normalizeNumber, USUAL_KEY_PAUSE } from './key-run'
import { overlay, toastFailure } from './overlay'
import {
  findOrCreateScan,
  findUnknownScanForNumber,
  getKeypadOfTopDialog,
  getReceiverOfEnter,
  getReceiverOfTypedKeys,
  isLastScanWithoutNumber,
  markAsNotFoundIfScanned,
  markScreenAsSeen,
  markScreenAsTouched,
  registerCodeUnlessRepeated,
} from './scans'
import { isStillComposing, isTextField, MAX_KEY_PAUSE, scanHandlers } from './stray-scans'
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
 * - `leaveToBrowser`: The browser writes or deletes the character in the field. After an Enter, the field submits its text.
 */
type KeyResult = 'handled' | 'leaveToBrowser'

/** The keys that have arrived since the last long pause, Enter or Backspace, together with the places that have received them so far. */
class IncomingKeys extends KeyRun {
  /** The fields that have received these keys. Contains undefined if some keys went to a popup or to the last scanned code instead. */
  private readonly receivingFields = new Set<Field | undefined>()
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

  /** Adds a typed or scanned key. `receivingField` is undefined if typed numbers currently go to a popup or to the last scanned code. */
  addKey(key: string, time: number, receivingField?: Field): void {
    this.receivingFields.add(receivingField)

    const wasCode = this.isCode
    this.addTypedCharacters(key, time)
    // the first keys of the code looked like a typed number, so a popup may have received them
    const isCodeRecognized = this.isCode && !wasCode
    if (isCodeRecognized) this.takeBackDigitsFromPopupOrScan()
  }

  /** Whether the field has received all of these keys, and no key went elsewhere. */
  areAllInField(field: Field): boolean {
    return this.receivingFields.size === 1 && this.receivingFields.has(field)
  }

  /**
   * Types the digits of a text into the open popup, or adds them to the quantity of the last scanned code. If they turn out to be the start
   * of a code, `addKey` takes them back.
   */
  sendDigitsToPopupOrScan(text: string): void {
    for (const key of normalizeNumber(text)) {
      const receiver = getReceiverOfTypedKeys()
      if (!receiver || !/[\d.]/.test(key)) continue
      this.undoActions.push(receiver.createUndoAction())
      receiver.press(key)
    }
  }
  private takeBackDigitsFromPopupOrScan(): void {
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

/** Handles a typed or scanned key. Keys count as a typed number until their speed or length shows that they are a scanned code. */
function handleTypedText(text: string, time: number, field?: Field): KeyResult {
  // after a long pause, a new number or code starts
  if (!incomingKeys.isKeyPartOfRun(time)) incomingKeys = new IncomingKeys()

  const isForField = acceptsTypedText(field)
  incomingKeys.addKey(text, time, isForField ? field : undefined)
  // the field always accepts codes, even while typed numbers go to a popup
  if (incomingKeys.isCode) return writeCodeIntoField(incomingKeys, field)

  if (isForField) return 'leaveToBrowser'
  incomingKeys.sendDigitsToPopupOrScan(text)
  return 'handled'
}

/** Called for each key of a scanned code. Makes the field contain all characters of the code that have arrived. */
function writeCodeIntoField(keys: IncomingKeys, field?: Field): KeyResult {
  // without a field, the code is only reported when its Enter arrives
  if (!field) return 'handled'
  // the field contains the earlier characters, so the browser only has to add the new one
  if (keys.areAllInField(field)) return 'leaveToBrowser'

  // some characters went elsewhere, for example into a popup
  setFieldText(field, keys.text)
  return 'handled'
}

// ---- Enter ----

/** Handles an Enter: submits the code that has just arrived, or confirms the typed number. Two quick Enters count as one. */
function handleEnter(time: number, field?: Field, isHeldDown = false): KeyResult {
  const finishedKeys = incomingKeys
  if (finishedKeys.isRepeatedEnter(time)) {
    // a third Enter is ignored for as long as this one
    incomingKeys = new IncomingKeys({ lastKeyAt: time, ignoredEnterTime: finishedKeys.ignoredEnterTime })
    return 'handled'
  }

  const isEndOfCode = finishedKeys.isCodeArriving(time)
  // the next key starts a new number or code
  incomingKeys = new IncomingKeys({ lastKeyAt: time, ignoredEnterTime: getIgnoredEnterTime(isEndOfCode) })

  if (isEndOfCode) return field ? finishCodeInField(field, finishedKeys, time) : finishCodeWithoutField(finishedKeys)
  // a key that is held down counts once
  if (isHeldDown) return 'handled'
  return acceptsTypedText(field) ? submitTypedText(field) : confirmTypedNumber(field)
}

/**
 * How long a second Enter is ignored, in milliseconds. Scanners may send two, and users may press the key twice. The second one would
 * confirm a popup that has just opened, before the user has seen it.
 */
const IGNORED_ENTER_TIME = MAX_KEY_PAUSE
/** Used instead if the user may soon press Enter on purpose. Most scanners send their second Enter within this time. */
const SHORT_IGNORED_ENTER_TIME = USUAL_KEY_PAUSE

function getIgnoredEnterTime(isEndOfCode: boolean): number {
  // the popup of an earlier code is still open, and the user may confirm its number right after this scan
  const isScannedOverPopup = isEndOfCode && getKeypadOfTopDialog() !== undefined
  return isScannedOverPopup ? SHORT_IGNORED_ENTER_TIME : IGNORED_ENTER_TIME
}

/** Called when a scanned code has ended, but there is no scan field that could submit it. */
function finishCodeWithoutField(keys: IncomingKeys): KeyResult {
  const code = keys.text.trim()
  const isNew = registerCodeUnlessRepeated(code, { isScanned: keys.isScannedCode })
  // Nobody looks up this code, so count it as not found. If the user types its quantity next, they are told that it wasn't entered.
  // Otherwise, the quantity would go to the open popup of another product.
  if (isNew) markAsNotFoundIfScanned(code)
  // `reportCodeOutsideFields` handles this Enter next, and tells the user that the code wasn't entered
  return 'leaveToBrowser'
}

/** Called when a scanned code has ended. Lets the scan field submit the code, unless the user has pulled the scanner's trigger twice. */
function finishCodeInField(field: Field, keys: IncomingKeys, enterTime: number): KeyResult {
  // make the field contain only this code
  if (keys.areAllInField(field)) removeNumberBeforeCode(field, keys, enterTime)
  else setFieldText(field, keys.text)

  const code = field.value.trim()
  const isNew = registerCodeUnlessRepeated(code, { isScanned: keys.isScannedCode, firstKeyAt: keys.startedAt })
  if (isNew) return 'leaveToBrowser'
  setFieldText(field, '')
  return 'handled'
}

/**
 * Removes a number that the user has typed into the scan field before they scanned a code. After a typed 5, for example, "56901234567892"
 * becomes "6901234567892". If the code before that wasn't found, the number was its quantity, and is reported with it.
 */
function removeNumberBeforeCode(field: Field, keys: IncomingKeys, enterTime: number): void {
  if (!field.value.endsWith(keys.text)) return
  const number = normalizeNumber(field.value.slice(0, -keys.text.length))
  if (!number) return

  const unknownScan = findUnknownScanForNumber(number)
  if (unknownScan) unknownScan.finishWithNumberFromField(number)
  // the user may have typed all of the text as one code, so keep it
  else if (!keys.isFromScanner(enterTime)) return

  setFieldText(field, keys.text)
}

/** Confirms the number in the open popup or after the last scanned code. */
function confirmTypedNumber(field?: Field): KeyResult {
  const receiver = getReceiverOfEnter()
  if (receiver) {
    receiver.press('enter')
    return 'handled'
  }
  // a field beneath a dialog must not submit its text
  return isCoveredByDialog(field) ? 'handled' : 'leaveToBrowser'
}

/**
 * Handles an Enter after text that the user has typed into the scan field. The field submits the text, unless it is the quantity of an
 * unknown code, a number for a popup that is still loading, or a repeated code.
 */
function submitTypedText(field?: Field): KeyResult {
  if (!field?.value) return 'leaveToBrowser'

  // if the last scanned code wasn't found, a typed number is its quantity
  const number = normalizeNumber(field.value)
  const unknownScan = findUnknownScanForNumber(number)
  if (unknownScan) {
    unknownScan.finishWithNumberFromField(number)
    // keep the number, but select it: another Enter looks it up as a code, and the next scan replaces it
    field.select()
    return 'handled'
  }

  // the text is a number for the popup, but must not be confirmed there before the user has seen the popup
  if (mayPopupBeLoading(field)) {
    toastFailure(`未录入${field.value}`, CODE_MESSAGE_TIME)
    setFieldText(field, '')
    return 'handled'
  }

  const isNew = registerCodeUnlessRepeated(field.value.trim(), { isScanned: false })
  return isNew ? 'leaveToBrowser' : 'handled'
}

/** Whether a popup may still be loading, for example because the user has tapped a line. */
const mayPopupBeLoading = (scanField: Field) => overlay.spinners.length > 0 && scanField.matches('[data-opens-popups]')

// ---- Backspace ----

/** Deletes the last digit of the typed number, or lets the browser delete a character in the scan field. */
function handleBackspace(time: number, field?: Field): KeyResult {
  // scanners never send Backspace, so the keys before it weren't part of a code
  incomingKeys = new IncomingKeys({ lastKeyAt: time })

  // If there is nothing to delete, the user wants to correct something that they see on the screen. From now on, an open popup receives
  // the keys, and no longer the last scanned code.
  const hasNothingToDelete = getReceiverOfTypedKeys() ? isLastScanWithoutNumber() : !field?.value
  if (hasNothingToDelete) markScreenAsSeen()

  const receiver = getReceiverOfTypedKeys()
  if (receiver) {
    receiver.press('delete')
    return 'handled'
  }
  // text in a field beneath a dialog must not be deleted
  return isCoveredByDialog(field) ? 'handled' : 'leaveToBrowser'
}

// ---- key events ----

/**
 * Returns the element if it is a scan field that is waiting for codes. If the user has tapped the field to type there, `inputMode` is no
 * longer `none`, and the field handles its keys itself.
 */
function getScanField(target: EventTarget | null): Field | undefined {
  const field = isTextField(target) ? (target as Field) : undefined
  const isWaitingForCodes = field?.inputMode === 'none'
  return isWaitingForCodes ? field : undefined
}

/** The last key that was left to the browser. The same text follows in an input event, which must be ignored. */
let keyLeftToBrowser = ''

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
  keyLeftToBrowser = isHandled ? '' : key
  if (!isHandled) return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

function handleEnterBackspaceOrCharacter({ key, timeStamp, repeat }: KeyboardEvent, field?: Field): KeyResult {
  if (key === 'Enter') return handleEnter(timeStamp, field, repeat)
  if (key === 'Backspace') return handleBackspace(timeStamp, field)

  // a popup gets a digit only once if its key is held down, but the browser repeats the digit in the field
  if (repeat) return acceptsTypedText(field) ? 'leaveToBrowser' : 'handled'
  return handleTypedText(key, timeStamp, field)
}

// ---- text without key events ----

/** Handles text that arrives without key events: many scanners, and some device keys, type through the phone's input method. */
export function handleTextWithoutKeyEvents(event: InputEvent | CompositionEvent): void {
  const { data, timeStamp } = event
  // `handleKey` has already handled this character, and left it to the browser
  const wasHandledAsKey = data === keyLeftToBrowser
  keyLeftToBrowser = ''

  const field = getScanField(event.target)
  if (!field || !data || wasHandledAsKey || isStillComposing(event)) return
  if (event.type === 'compositionend') handleComposedText(data, timeStamp, field)
  else handleTextBeforeInsertion(event, data, field)
}

/** Splits a text into lines and the line breaks between them. */
const splitAtLineBreaks = (text: string): string[] => text.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []

/** Handles text that an input method has composed. The browser has already written it into the field, and a line break has submitted it. */
function handleComposedText(text: string, time: number, field: Field): void {
  const parts = splitAtLineBreaks(text)
  if (acceptsTypedText(field)) {
    // the text stays in the field, so only register the codes and numbers that it contains
    for (const part of parts) handleTextOrLineBreak(part, time, field)
    return
  }

  // typed numbers currently go to a popup, so the text must not stay in the field
  setFieldText(field, '')
  for (const part of parts) {
    const result = handleTextOrLineBreak(part, time, field)
    // this was the line break after a code, which is now in the field again, but was already submitted with the composed text
    if (result === 'leaveToBrowser') setFieldText(field, '')
  }
}

/** Handles text that the browser is about to write into the field. */
function handleTextBeforeInsertion(event: Event, text: string, field: Field): void {
  const hasLineBreak = /[\r\n]/.test(text)
  if (!hasLineBreak) {
    const result = handleTypedText(text, event.timeStamp, field)
    if (result === 'handled') event.preventDefault()
    return
  }

  // a line break submits the field, which must contain the whole code by then, so insert the text here, part by part
  event.preventDefault()
  for (const part of splitAtLineBreaks(text)) {
    const result = handleTextOrLineBreak(part, event.timeStamp, field)
    // do what the browser would have done; an inserted line break makes the field submit its text
    if (result === 'leaveToBrowser') insertText(field, part)
  }
}

/** Handles a line break like an Enter, and other text like typed keys. */
function handleTextOrLineBreak(part: string, time: number, field: Field): KeyResult {
  if (/[\r\n]/.test(part)) return handleEnter(time, field)
  return handleTypedText(part, time, field)
}

// ---- pasted text ----

/** Submits all codes of a pasted list, even if no line break follows the last one. Leaves other pasted text to the browser. */
export function submitPastedCodes(event: ClipboardEvent): void {
  // read the clipboard, because some browsers remove the line breaks when they insert the text
  const lines = event.clipboardData?.getData('text').split(/[\r\n]+/) ?? []
  if (lines.length < 2) return
  event.preventDefault()

  const field = event.target as Field
  // a list that is pasted into the field of a dialog may contain locations, any other list contains products
  const areProducts = !field.closest('[role=dialog]')
  const codes = new Set(lines.map(line => line.trim()).filter(Boolean))
  for (const code of codes) submitPastedCode(field, code, areProducts)

  // the user is looking at the screen, so the next typed number belongs to what they see, and not to the last code
  markScreenAsSeen()
}

function submitPastedCode(field: Field, code: string, isProductCode: boolean): void {
  const wasScannedJustBefore = !registerCodeUnlessRepeated(code, { isScanned: true })
  if (wasScannedJustBefore) return

  findOrCreateScan(code).isProductCode = isProductCode
  // the line break makes the field submit the code
  setFieldText(field, `${code}\n`)
}

// ---- functions that other files call ----

/**
 * Called when a popup may have opened over the scan field. If the text in the field is a number that was typed just before, sends it to the
 * popup or to the last scanned code. An older number isn't meant for them.
 */
export function sendRecentNumberToPopupOrScan(fieldText: string): void {
  const isJustTyped = performance.now() - incomingKeys.lastKeyAt < MAX_PAUSE_IN_CODE
  if (isJustTyped) incomingKeys.sendDigitsToPopupOrScan(fieldText)
}

/**
 * Waits until it is clear whether the last keys are a number or the start of a code. The keys are a number if no other key follows for
 * `pause` milliseconds. Otherwise, a tap that confirms a number during a scan would add the first digits of the code to the number.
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
scanHandlers.addToUnknownCodes = code => addToUnknownCodes({ reason: '未录入', code })
