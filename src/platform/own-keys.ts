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
 * method:
 * - At first, each key counts as part of a typed number. The number goes to the open popup, or belongs to the last scanned code (see
 *   `scans.ts`).
 * - Once `KeyRun` recognizes the keys as a code, the number is taken back, and the code is written into the scan field.
 * - On Enter, the scan field submits the code.
 */

type Field = HTMLTextAreaElement

let currentRun = new KeyRun()
/**
 * Functions that take back the keys of the current run, in case they turn out to be a code. Each function restores the earlier number in
 * the open popup, or the one that is stored with the last scanned code.
 */
let undoActions: (() => void)[] = []
/** The field into which the browser has written all keys of the current run, if there is one. */
let fieldWithRun: Field | undefined

/** How long a second Enter is ignored, in milliseconds: the user may have pressed twice, or the scanner may have sent both CR and LF. */
let secondEnterTime = 0

function startNewKeyRun(time: number): void {
  currentRun = new KeyRun()
  currentRun.lastKeyAt = time
  undoActions = []
  fieldWithRun = undefined
}

const isUnderDialog = (field?: Field) => isScreenCoveredByDialog() && !field?.closest('[role=dialog]')
/** Whether the field currently accepts only scanned codes, because typed numbers go to a popup or belong to the last scanned code. */
const isLimitedToScannedCodes = (field?: Field) => getReceiverOfTypedKeys() !== undefined || isUnderDialog(field)

function setFieldText(field: Field, text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Inserts text as the browser would, replacing the selection. */
function insertText(field: Field, text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Sends the digits and decimal points of a text to the last scanned code if they belong to it, or else to the open popup. */
function sendDigitsToKeypad(text: string): void {
  for (const key of normalizeNumber(text)) {
    const receiver = getReceiverOfTypedKeys()
    if (!receiver || !/[\d.]/.test(key)) continue
    undoActions.push(receiver.remember())
    receiver.press(key)
  }
}

/** Handles a typed key, or several characters that arrived at once. Returns false if the browser should write them into the field. */
function handleTypedText(text: string, time: number, field?: Field): boolean {
  if (!currentRun.isKeyPartOfRun(time)) startNewKeyRun(time)

  const isLimited = isLimitedToScannedCodes(field)
  const areEarlierKeysInField = currentRun.text === '' || field === fieldWithRun
  const isWholeRunInField = !isLimited && areEarlierKeysInField
  fieldWithRun = isWholeRunInField ? field : undefined

  const wasCode = currentRun.isCode
  currentRun.addTypedCharacters(text, time)

  // so far, the keys are a typed number
  if (!currentRun.isCode) {
    if (isLimited) sendDigitsToKeypad(text)
    return isLimited
  }

  // the keys have just turned out to be a code, so take them back from the popup or the last scanned code
  if (!wasCode) for (const undo of undoActions.reverse()) undo()

  if (isWholeRunInField) return false
  // another field or a popup has received the first characters of the code, so write the whole code into this field
  if (field) setFieldText(field, currentRun.text)
  return true
}

/** Handles an Enter. Returns false if the field should handle the key itself and submit its text. */
function handleEnter(time: number, field?: Field, isHeldDown = false): boolean {
  // each Enter starts a new run, which stays empty until the next key
  const isSecondEnter = currentRun.text === '' && time - currentRun.lastKeyAt < secondEnterTime
  if (isSecondEnter) {
    startNewKeyRun(time)
    return true
  }

  // Ignore a second Enter for a while, also after typed text, because users may press the key twice. It would confirm a popup that has just
  // opened, before the user has seen the popup. If a popup was already open during a scan, this time is short, because the user may be
  // confirming a number in it.
  const endsCode = isReceivingScannedCode(time)
  const wasScannedOverPopup = endsCode && getKeypadOfTopDialog() !== undefined
  secondEnterTime = wasScannedOverPopup ? USUAL_KEY_PAUSE : MAX_KEY_PAUSE

  const finishedRun = currentRun
  const isCodeInField = field === fieldWithRun
  startNewKeyRun(time)

  if (endsCode) {
    if (field) return finishCodeInField(field, finishedRun, time, isCodeInField)
    registerCodeWithoutField(finishedRun)
    // `watchForScansOutsideFields` now tells the user that the code wasn't entered
    return false
  }

  // a key that is held down counts once
  if (isHeldDown) return true
  return handleEnterWithoutCode(field)
}

/**
 * Handles an Enter that doesn't end a scanned code. It confirms the number in the open popup or after the last scanned code, or else the
 * text in the field. Returns false if the field should submit its text.
 */
function handleEnterWithoutCode(field?: Field): boolean {
  if (isLimitedToScannedCodes(field)) {
    const isHandled = getReceiverOfTypedKeys()?.press('enter') !== false
    return isHandled || isUnderDialog(field)
  }
  if (!field?.value) return false
  return handleEnterAfterTypedText(field)
}

/**
 * Whether a finished code was scanned and not typed. Some scanners pause before the Enter, so its time doesn't matter here. Digits alone
 * count as scanned even if they came slowly, because hardly anybody types so many digits without a pause.
 */
const wasScanned = (run: KeyRun) => run.isFromScanner(run.lastKeyAt) || /^\d+$/.test(run.text)

/**
 * Registers a code that arrived while no field accepts codes. The code is marked as not found, so that the next typed number belongs to it
 * and doesn't go to the open popup.
 */
function registerCodeWithoutField(run: KeyRun): void {
  const code = run.text.trim()
  const isNew = registerCodeUnlessRepeated(code, wasScanned(run))
  if (isNew) markAsNotFoundIfScanned(code)
}

/**
 * Makes the field contain only the code that has just ended, and registers the code. Returns false if the field should submit the code. If
 * the scanner's trigger was pulled twice, clears the field and returns true.
 */
function finishCodeInField(field: Field, run: KeyRun, enterTime: number, isCodeInField: boolean): boolean {
  if (isCodeInField) removeNumberBeforeCode(field, run, enterTime)
  else setFieldText(field, run.text)

  const isRepeated = !registerCodeUnlessRepeated(field.value.trim(), wasScanned(run), run.startedAt)
  if (isRepeated) setFieldText(field, '')
  return isRepeated
}

/**
 * If the field still contains an unconfirmed number in front of a scanned code, removes the number: after a typed 5, "56901234567892"
 * becomes "6901234567892". But if the code may have been typed, keeps both: together, they may be what the user wanted to type.
 */
function removeNumberBeforeCode(field: Field, run: KeyRun, enterTime: number): void {
  if (!field.value.endsWith(run.text)) return
  const number = normalizeNumber(field.value.slice(0, -run.text.length))
  if (!number) return

  // if the code before this one wasn't found, the number belongs to it, and the user now sees both in a message
  const isReportedWithEarlierCode = reportNumberOfUnknownCode(number)
  if (isReportedWithEarlierCode || run.isFromScanner(enterTime)) setFieldText(field, run.text)
}

/** Handles an Enter after text that the user typed while no popup was open. Returns false if the field should submit the text. */
function handleEnterAfterTypedText(field: Field): boolean {
  // If the number belonged to a code that wasn't found, the number stays selected in the field. Another Enter then looks it up as a code,
  // and the next scan replaces it.
  if (reportNumberOfUnknownCode(normalizeNumber(field.value))) {
    field.select()
    return true
  }

  // The user may have tapped a line whose popup is about to open. Drop the number: it must not be confirmed in the popup before the user
  // has seen the popup.
  const mayPopupOpen = overlay.spinners.length > 0 && field.matches('[data-beneath]')
  if (mayPopupOpen) {
    toastFailure(`未录入${field.value}`, CODE_MESSAGE_TIME)
    setFieldText(field, '')
    return true
  }

  return !registerCodeUnlessRepeated(field.value.trim(), false)
}

/** Handles Backspace. Returns false if the browser should delete the character in the field. */
function handleBackspace(time: number, field?: Field): boolean {
  // scanners never send Backspace, so the keys before it weren't part of a code
  startNewKeyRun(time)
  secondEnterTime = 0

  const receiver = getReceiverOfTypedKeys()
  if (receiver && receiver.press('delete') !== false) return true
  // Backspace has nothing to delete, so the user must be looking at the screen
  if (!receiver && !field?.value) markScreenAsSeen()
  return isUnderDialog(field)
}

/**
 * Returns the element if it is a scan field. Returns undefined if the user has tapped the field to type there, because it then handles its
 * keys itself.
 */
function getScanField(target: EventTarget | null): Field | undefined {
  const field = isTextField(target) ? (target as Field) : undefined
  return field?.inputMode === 'none' ? field : undefined
}

scanHandlers.markScreenAsTouched = markScreenAsTouched
scanHandlers.moveToScanField = code => {
  const field = document.querySelector<Field>('[data-beneath]')
  if (!field) return false
  const isNew = registerCodeUnlessRepeated(code, true)
  setFieldText(field, isNew ? `${code}\n` : '')
  return true
}
scanHandlers.addToUnknownCodes = code => addToUnknownCodes('未录入', code)

/** The last key that was left to the browser. The same text follows in an input event, which must be ignored. */
let lastBrowserKey = ''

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

  const isHandled = handleEnterBackspaceOrCharacter(event, field)
  lastBrowserKey = isHandled ? '' : key
  if (!isHandled) return false
  event.preventDefault()
  event.stopPropagation()
  return key === 'Enter'
}

/** Handles Enter, Backspace or a key that types a character. Returns false if the browser should handle the key. */
function handleEnterBackspaceOrCharacter({ key, timeStamp, repeat }: KeyboardEvent, field?: Field): boolean {
  if (key === 'Enter') return handleEnter(timeStamp, field, repeat)
  if (key === 'Backspace') return handleBackspace(timeStamp, field)
  // a key that is held down counts once
  if (repeat) return isLimitedToScannedCodes(field)
  return handleTypedText(key, timeStamp, field)
}

/** Handles text that arrives without key events: many scanners, and some device keys, type through the phone's input method. */
export function handleTextWithoutKeyEvents(event: InputEvent | CompositionEvent): void {
  const { data, timeStamp } = event
  const field = getScanField(event.target)
  const isKnown = data === lastBrowserKey
  lastBrowserKey = ''
  // Ignore events that can't be cancelled: an input method is still composing their text, and sends the same text again at the end.
  if (!field || !data || !event.cancelable || isKnown) return

  const textsAndLineBreaks = data.match(/\r\n|[\r\n]|[^\r\n]+/g) ?? []
  if (event.type === 'compositionend') handleComposedText(event, textsAndLineBreaks, timeStamp, field)
  else handleTextBeforeInsertion(event, textsAndLineBreaks, timeStamp, field)
}

/** Handles text that an input method has composed. The browser has already written the text into the field. */
function handleComposedText(event: Event, textsAndLineBreaks: readonly string[], time: number, field: Field): void {
  const isLimited = isLimitedToScannedCodes(field)
  if (isLimited) {
    event.preventDefault()
    setFieldText(field, '')
  }

  for (const part of textsAndLineBreaks) {
    const isHandled = handleTextOrLineBreak(part, time, field)
    if (isHandled) event.preventDefault()
    // The field submits a code as soon as the browser writes its line break. So this code has already been submitted, and only has to be
    // removed from the field, into which `handleTextOrLineBreak` has written it again.
    else if (isLimited) setFieldText(field, '')
  }
}

/** Handles text that the browser is about to write into the field. */
function handleTextBeforeInsertion(
  event: Event,
  textsAndLineBreaks: readonly string[],
  time: number,
  field: Field,
): void {
  // if a code ends in a line break, write the code into the field first, because the line break then submits it
  const hasLineBreak = textsAndLineBreaks.some(part => /[\r\n]/.test(part))
  const replacesBrowserInput = isLimitedToScannedCodes(field) || hasLineBreak
  if (replacesBrowserInput) event.preventDefault()

  for (const part of textsAndLineBreaks) {
    const isHandled = handleTextOrLineBreak(part, time, field)
    if (isHandled) event.preventDefault()
    else if (replacesBrowserInput) insertText(field, part)
  }
}

/** Handles a line break like an Enter, and other text like typed keys. Returns false if the text should be written into the field. */
function handleTextOrLineBreak(part: string, time: number, field: Field): boolean {
  if (/[\r\n]/.test(part)) return handleEnter(time, field)
  return handleTypedText(part, time, field)
}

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
    const isNew = registerCodeUnlessRepeated(code, true)
    if (!isNew) continue
    findOrCreateScan(code).isProductCode = areProducts
    // the line break makes the field submit the code
    setFieldText(field, `${code}\n`)
  }
  markScreenAsSeen()
}

export const isReceivingScannedCode = (time = performance.now()): boolean =>
  currentRun.isCode && currentRun.isKeyPartOfRun(time)

/**
 * Called when a dialog opens or closes over the scan field. Sends a number that was just typed into the field to the open popup. The result
 * is the text to keep in the field. Only a code that is still arriving is kept, so that the next code isn't appended to old text.
 */
export function moveTypedNumberToPopup(fieldText: string): string {
  if (isReceivingScannedCode()) return fieldText
  const isJustTyped = performance.now() - currentRun.lastKeyAt < MAX_PAUSE_IN_CODE
  if (isJustTyped) sendDigitsToKeypad(fieldText)
  return ''
}

/**
 * Waits until it is clear whether the last keys are a number or the start of a code. The keys are a number if no other key follows for
 * `pause` milliseconds. Without this wait, a user who confirms a number with a tap could also store the first digits of the next code.
 */
export async function waitForTypingPause(pause = USUAL_KEY_PAUSE): Promise<void> {
  const canStillBecomeCode = () =>
    currentRun.text && !currentRun.isCode && performance.now() - currentRun.lastKeyAt < pause
  while (canStillBecomeCode()) await new Promise(resolve => setTimeout(resolve, 10))
}
