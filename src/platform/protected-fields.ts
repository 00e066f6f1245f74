import { KeyRun, normalizeNumber, USUAL_KEY_PAUSE } from './key-run'
import { selectText } from './select-text'
import { hasExactlyOneNumber } from './single-number'
import { MAX_KEY_PAUSE, scanHandlers, tellUserToTapFieldFirst } from './stray-scans'

/*
 * Protects number fields and the remark of a line popup from scanned codes. The field keeps its text, and the code goes to the screen's
 * scan field.
 *
 * Pasted text never counts as scanned, because the user has chosen it. But number fields only accept it if it is a single number.
 *
 * A text passes through these events:
 * 1. `beforeinput`: `checkTextBeforeInsertion` decides whether the field must reject the text.
 * 2. `input`: The browser has inserted the text. If it was rejected, `restoreTextIfRejected` restores the field's earlier text.
 * 3. `keydown` of an Enter: Only now is it certain that short codes and codes with letters were scanned. `forwardScannedCodeOnEnter` then
 *    restores the earlier text, too.
 *
 * Every component that contains such a field has to import this file.
 */

type Field = HTMLInputElement

/** Removes the start of a text, if it is there. */
const removeStart = (text: string, start: string) => (text.startsWith(start) ? text.slice(start.length) : text)

const isNumberField = (field: Field) => field.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemarkField = (field: Field) => field.matches('.popup textarea')

/** Text that the user types, scans or pastes into a protected field, until the next long pause. */
class ArrivingText {
  private keys = new KeyRun()
  /** The text that the field had before. */
  readonly originalText: string
  readonly isInNumberField: boolean
  /** The text that the field must not accept, if there is any. */
  rejectedText = ''
  /** Whether the rejected text is a whole code, sent together with its line break. */
  isWholeCode = false

  /** `composedText` is the text that an input method, such as pinyin, is composing in the field. */
  constructor(
    readonly field: Field,
    public composedText: string,
  ) {
    this.originalText = field.value
    this.isInNumberField = isNumberField(field)
  }

  get lastKeyAt(): number {
    return this.keys.lastKeyAt
  }

  /** Adds the text that the browser is about to insert, and decides whether the field must reject it. */
  addText(event: InputEvent): void {
    const { isComposing, timeStamp } = event
    const data = event.data ?? ''
    // a line break at the end stands for an Enter, and isn't part of the text
    const text = data.replace(/[\r\n]+$/, '')

    // with each key, an input method reports the whole text again: first "12", then "123", of which only "3" is new
    const newCharacters = isComposing ? removeStart(text, this.composedText) : text
    this.composedText = isComposing ? text : ''
    // pasted text is never a scanned code
    const isPasted = isPastedText(event)
    if (newCharacters && !isPasted) this.keys.addTypedCharacters(newCharacters, timeStamp)

    // scanners may send a whole code at once, with a line break in place of the Enter
    const endsInLineBreak = text !== data
    this.isWholeCode = endsInLineBreak && this.isEndOfScannedCode(timeStamp)
    const isInvalid = this.isWholeCode || this.isInvalidNumber(text, { isPasted, isComposing })
    // also reject the keys since the last pause, because they belong to the same text
    if (isInvalid) this.rejectedText = this.keys.text || text
  }

  /** Whether `text` has just arrived in a number field, but isn't a number. Returns false while it is too early to judge. */
  private isInvalidNumber(text: string, { isPasted = false, isComposing = false }): boolean {
    if (!this.isInNumberField) return false
    // the field has rejected the start of a code, so the rest must not become a price
    const isRestOfRejectedText = this.rejectedText !== ''
    if (isRestOfRejectedText || this.keys.isLongCode) return true

    // a single key may be a decimal point, and an input method may still replace the text that it is composing
    const isSingleKey = !isPasted && text.length < 2
    if (isSingleKey || isComposing) return false
    return !hasExactlyOneNumber(text)
  }

  /** Whether an Enter at `enterTime` ends a scanned code. */
  isEndOfScannedCode(enterTime: number): boolean {
    if (!this.keys.isCode) return false
    const pause = enterTime - this.keys.lastKeyAt
    if (this.looksLikeCode) return pause < MAX_KEY_PAUSE
    return pause < USUAL_KEY_PAUSE && this.keys.isFromScanner(enterTime)
  }

  /**
   * Whether the content of the text shows that it is a code, even if it comes from a slow scanner:
   * - In a number field, a code has letters or more digits than a price.
   * - In a remark, a code has more digits than a phone number.
   */
  private get looksLikeCode(): boolean {
    const { text, isLongCode } = this.keys
    if (this.isInNumberField) return isLongCode || /[^\d.,]/.test(normalizeNumber(text))
    return /^\d{12,}$/.test(text)
  }

  /** Restores the text that the field had before, and tells the field's component about it. */
  restoreOriginalText(): void {
    // otherwise, `restoreTextIfRejected` would handle the event below and show a message
    this.rejectedText = ''
    this.field.value = this.originalText
    this.field.dispatchEvent(new Event('input', { bubbles: true }))
  }

  /** Passes the code on to the screen's scan field. If there is no such field, the user sees that the code wasn't entered. */
  forwardToScanField(): void {
    const { text } = this.keys
    this.keys = new KeyRun()
    if (!scanHandlers.moveToScanField(text)) tellUserToTapFieldFirst(text)
  }
}

/** Undefined if the user is typing into a field that isn't protected. */
let arrivingText: ArrivingText | undefined

/** Called when new text starts to arrive in a field. Returns undefined for unprotected fields, which may contain a password. */
function createArrivingText(field: Field): ArrivingText | undefined {
  const isProtected = isNumberField(field) || isRemarkField(field)
  if (!isProtected) return undefined
  // an input method may go on composing after a pause
  const composedText = field === arrivingText?.field ? arrivingText.composedText : ''
  return new ArrivingText(field, composedText)
}

/**
 * Called before the browser inserts text. Marks text as rejected if it is a scanned code in a number field or remark, or no number in a
 * number field. `restoreTextIfRejected` removes it as soon as it has been inserted.
 */
function checkTextBeforeInsertion(event: InputEvent): void {
  if (!continuesArrivingText(event)) arrivingText = createArrivingText(event.target as Field)
  arrivingText?.addText(event)
}

/**
 * Whether the user has pasted the text. If they insert text from the clipboard of a keyboard app, the browser reports it like a typed key.
 * Recognize such text at least if it is a number with a decimal point, because neither a single key nor a barcode looks like that.
 */
function isPastedText({ inputType, isComposing, data }: InputEvent): boolean {
  return /Paste|Drop/.test(inputType) || (!isComposing && /^\d+\.\d+$/.test(data ?? ''))
}

/** Whether the inserted text belongs to `arrivingText`. Otherwise, new text starts to arrive. */
function continuesArrivingText(event: InputEvent): boolean {
  if (!arrivingText || event.target !== arrivingText.field) return false
  // scanners never delete text
  const isDeletion = event.data === null
  if (isDeletion || isPastedText(event)) return false
  return event.timeStamp - arrivingText.lastKeyAt <= MAX_KEY_PAUSE
}

/** Restores the earlier text of the field, before the field's component reads the rejected text. */
function restoreTextIfRejected({ target }: Event): void {
  if (!arrivingText?.rejectedText || target !== arrivingText.field) return
  arrivingText.field.value = arrivingText.originalText
  selectText(arrivingText.field)
  if (arrivingText.isWholeCode) arrivingText.forwardToScanField()
  else tellUserToTapFieldFirst(arrivingText.rejectedText, { isListed: false })
}

/** Called for each key. If it is the Enter after a code that was scanned into a protected field, moves the code to the scan field. */
function forwardScannedCodeOnEnter({ key, target, timeStamp }: KeyboardEvent): void {
  if (key !== 'Enter' || !arrivingText || target !== arrivingText.field) return
  if (!arrivingText.isEndOfScannedCode(timeStamp)) return

  arrivingText.restoreOriginalText()
  arrivingText.forwardToScanField()
}

// ---- text from input methods, such as pinyin ----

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
  tellUserToTapFieldFirst(data, { isListed: false })
}

// tests import this file indirectly, with the classes of screens, and have no DOM
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', checkTextBeforeInsertion, true)
  addEventListener('input', restoreTextIfRejected, true)
  addEventListener('compositionstart', rememberTextBeforeComposing, true)
  addEventListener('compositionend', rejectInvalidComposedText, true)
  addEventListener('keydown', forwardScannedCodeOnEnter, true)
}
