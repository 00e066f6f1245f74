import { KeyRun, normalizeNumber, USUAL_KEY_PAUSE } from './key-run'
import { selectText } from './select-text'
import { MAX_KEY_PAUSE, scanHandlers, tellUserToTapFieldFirst } from './stray-scans'

/*
 * Protects number fields and the remark of a line popup from scanned codes. The field keeps its text, and the code goes to the screen's
 * scan field.
 *
 * Pasted text never counts as scanned, because the user has chosen it. But number fields only accept it if it is a single number.
 *
 * Every component that contains such a field has to import this file.
 */

type Field = HTMLInputElement

const isNumberField = (field?: Field) => field?.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemarkField = (field: Field) => field.matches('.popup textarea')

// the parts of a text with one number, such as "共1,280.50元"
/** Any words, and a number with or without separators: "共1,280", "1 280" or "1280". */
const WORDS_AND_WHOLE_NUMBER = /[^\d.。]*(\d{1,3}([, ]\d{3})+|\d{1,11})/
/** The start of a number without a digit before the point, such as "¥.5". */
const CURRENCY_BEFORE_POINT = /[¥ ]*(?=[.。]\d)/
const DECIMALS = /([.。]\d+)?/
/** The number must not be followed by a word that multiplies it: 百 (100), 千 or k (1000), w (10,000). But 千克 and kg are units. */
const NOT_MULTIPLIED = /(?! *([百w]|[千k](?![克g])))/
/** Any words except 万 and 亿, which multiply the number. */
const WORDS_AFTER_NUMBER = /[^\d万亿]*/
const ONE_NUMBER = new RegExp(
  `^(${WORDS_AND_WHOLE_NUMBER.source}|${CURRENCY_BEFORE_POINT.source})${DECIMALS.source}${NOT_MULTIPLIED.source}${WORDS_AFTER_NUMBER.source}$`,
  'i',
)

/**
 * Whether text that was copied from a message or a table contains exactly one number. Other text would become a wrong number:
 * - "5元3个" and "2.5 3.0" would each be joined into one number.
 * - "1.2万" (12,000) would become 1.2, and "①12.5" would become 112.5.
 * - 12 or more digits in a row are a barcode.
 */
const hasExactlyOneNumber = (text: string) => !/\p{No}/u.test(text) && ONE_NUMBER.test(text.normalize('NFKC'))

let currentRun = new KeyRun()
/** The focused field, if it is one of those that this file protects, and its text before the current run of keys. */
let field: Field | undefined
let originalText = ''
/** The text that is being composed. With each key, an input method reports the whole text again. */
let composedText = ''
/** Text that the field must not accept. `isWholeCode` is true if it is a whole code, sent together with its line break. */
let rejectedText = ''
let isWholeCode = false

/** Whether an Enter at `enterTime` ends a scanned code. */
function isEndOfScannedCode(enterTime: number): boolean {
  if (!currentRun.isCode) return false
  const pause = enterTime - currentRun.lastKeyAt
  if (looksLikeCode()) return pause < MAX_KEY_PAUSE
  return pause < USUAL_KEY_PAUSE && currentRun.isFromScanner(enterTime)
}

/**
 * Whether the content of the typed text shows that it is a code, even if it comes from a slow scanner:
 * - In a number field, a code has letters or more digits than a price.
 * - In a remark, a code has more digits than a phone number.
 */
function looksLikeCode(): boolean {
  const { text } = currentRun
  if (isNumberField(field)) return currentRun.isLongCode || /[^\d.,]/.test(normalizeNumber(text))
  return /^\d{12,}$/.test(text)
}

/** Passes the code on to the screen's scan field. If there is no such field, the user sees that the code wasn't entered. */
function forwardCodeToScanField(): void {
  const { text } = currentRun
  currentRun = new KeyRun()
  if (!scanHandlers.moveToScanField(text)) tellUserToTapFieldFirst(text)
}

/** Called before text gets into a field. Sets `rejectedText` if the field must not accept the text. */
function detectTextToReject(event: InputEvent): void {
  const { data, timeStamp, isComposing } = event
  const isPasted = isPastedText(event)
  startNewKeyRunIfNeeded(event, isPasted)
  // ignore other fields: what is typed there may be a password
  if (!field) return

  const inserted = data ?? ''
  const text = inserted.replace(/[\r\n]+$/, '')
  const newText = updateComposedText(text, isComposing)
  if (newText && !isPasted) currentRun.addTypedCharacters(newText, timeStamp)

  const endsInLineBreak = text !== inserted
  isWholeCode = endsInLineBreak && !isPasted && isEndOfScannedCode(timeStamp)
  const isInvalidNumber = isNumberField(field) && !canBeNumber(text, isComposing, isPasted)
  if (isWholeCode || isInvalidNumber) rejectedText = currentRun.text || text
}

/**
 * Whether the user has pasted the text. If they insert text from the clipboard of a keyboard app, the browser reports it like a typed key.
 * Recognize such text at least if it is a number with a decimal point, because neither a single key nor a barcode looks like that.
 */
function isPastedText({ inputType, isComposing, data }: InputEvent): boolean {
  return /Paste|Drop/.test(inputType) || (!isComposing && /^\d+\.\d+$/.test(data ?? ''))
}

/** Starts a new run of keys, and sets `field`, if the inserted text can't continue what was typed before. */
function startNewKeyRunIfNeeded({ target, data, timeStamp }: InputEvent, isPasted: boolean): void {
  const isOtherField = target !== field
  if (isOtherField) composedText = ''

  // scanners never delete text, so a deletion starts a new run of keys
  const isDeletion = data === null
  const isAfterPause = timeStamp - currentRun.lastKeyAt > MAX_KEY_PAUSE
  if (isOtherField || isPasted || isDeletion || isAfterPause) startNewKeyRun(target as Field)
}

function startNewKeyRun(target: Field): void {
  currentRun = new KeyRun()
  field = isNumberField(target) || isRemarkField(target) ? target : undefined
  originalText = field?.value ?? ''
  rejectedText = ''
}

/**
 * Updates `composedText`, and returns the part of the text that is new. For example, an input method reports "12" and then "123", of which
 * only "3" is new.
 */
function updateComposedText(text: string, isComposing: boolean): string {
  const earlierText = composedText
  composedText = isComposing ? text : ''
  const continuesEarlierText = isComposing && text.startsWith(earlierText)
  return continuesEarlierText ? text.slice(earlierText.length) : text
}

/** Whether a number field may accept the inserted text, which can also be a part of a number. */
function canBeNumber(text: string, isComposing: boolean, isPasted: boolean): boolean {
  // if the first part of a code was rejected, also reject the rest, which would otherwise become a price
  if (rejectedText || currentRun.isLongCode) return false
  // text that is being composed can't be judged before it is complete
  if (isComposing) return true
  const isSingleKey = text.length < 2 && !isPasted
  return isSingleKey || hasExactlyOneNumber(text)
}

/** Restores the earlier text of the field, before the field's component reads the rejected text. */
function restoreOriginalText({ target }: Event): void {
  if (!field || target !== field || !rejectedText) return
  field.value = originalText
  selectText(field)
  if (isWholeCode) forwardCodeToScanField()
  else tellUserToTapFieldFirst(rejectedText, false)
}

/** The text of a number field before an input method started composing. */
let textBeforeComposing = ''
const rememberTextBeforeComposing = ({ target }: Event) => {
  if (isNumberField(target as Field)) textBeforeComposing = (target as Field).value
}
/** Checks composed text once it is complete. Text without digits, such as 元, is accepted, because it doesn't change the number. */
function rejectInvalidComposedText({ target, data }: CompositionEvent): void {
  const input = target as Field
  if (!isNumberField(input) || !/\d/.test(data) || hasExactlyOneNumber(data)) return
  input.value = textBeforeComposing
  selectText(input)
  tellUserToTapFieldFirst(data, false)
}

function forwardScannedCodeOnEnter({ key, target, timeStamp: at }: KeyboardEvent): void {
  if (key !== 'Enter' || !field || target !== field || !isEndOfScannedCode(at)) return
  rejectedText = ''
  field.value = originalText
  field.dispatchEvent(new Event('input', { bubbles: true }))
  forwardCodeToScanField()
}

// tests import this file indirectly, with the classes of screens, and have no DOM
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', detectTextToReject, true)
  addEventListener('input', restoreOriginalText, true)
  addEventListener('compositionstart', rememberTextBeforeComposing, true)
  addEventListener('compositionend', rejectInvalidComposedText, true)
  addEventListener('keydown', forwardScannedCodeOnEnter, true)
}
