import { KeyRun, normalizeNumber, USUAL_KEY_PAUSE } from './key-run'
import { selectText } from './select-text'
import { MAX_KEY_PAUSE, reportStrayCode, scanHandlers } from './stray-scans'

/*
 * Protects number fields and the remark of a line popup from scanned codes. If a code is scanned while such a field has the focus, the
 * field keeps its text, and the code goes to the screen's scan field. Pasted text is never a scan, because the user has chosen it.
 * Every component that contains such a field has to import this file.
 */

type Field = HTMLInputElement

const isNumberField = (field?: Field) => field?.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemarkField = (field: Field) => field.matches('.popup textarea')

const ONE_NUMBER =
  /^([^\d.。]*(\d{1,3}([, ]\d{3})+|\d{1,11})|[¥ ]*(?=[.。]\d))([.。]\d+)?(?! *([百w]|[千k](?![克g])))[^\d万亿]*$/i
/**
 * Whether a text copied from a message or a table contains exactly one number. Without this check, "5元3个" and "2.5 3.0" would each be
 * joined to one number, "1.2万" (12,000) would become 1.2, and "①12.5" 112.5. Twelve or more digits are a barcode.
 */
const isSingleNumber = (text: string) => !/\p{No}/u.test(text) && ONE_NUMBER.test(text.normalize('NFKC'))

let run = new KeyRun()
/** The protected field that has the focus, and its text before the current keys. */
let field: Field | undefined
let originalText = ''
/** The text that is being composed. An input method reports all of it again with each key. */
let word = ''
/** Text that the field must not accept. `isWholeCode` is true if it is a whole code, sent together with its line break. */
let rejectedText = ''
let isWholeCode = false

/**
 * Whether an Enter at the time `at` ends a scanned code. Codes from slow scanners are recognized by letters or by their length: in a number
 * field they have more digits than a price, in a remark more than a phone number.
 */
function isEndOfScan(at: number): boolean {
  const isSlow = isNumberField(field)
    ? run.hasBarcodeLength || /[^\d.,]/.test(normalizeNumber(run.text))
    : /^\d{12,}$/.test(run.text)
  const pause = at - run.lastKeyAt
  return run.isCode && (isSlow ? pause < MAX_KEY_PAUSE : pause < USUAL_KEY_PAUSE && run.isFromScanner(at))
}

/** Passes the code on to the screen's scan field. If there is none, tells the user that the code wasn't entered. */
function forwardCode(): void {
  const { text } = run
  run = new KeyRun()
  if (!scanHandlers.handleCode(text)) reportStrayCode(text)
}

function checkTypedText({ target, timeStamp: at, data, inputType, isComposing }: InputEvent): void {
  // Text from the clipboard of a keyboard app is reported like a typed key. But no single key and no barcode is a number with a decimal
  // point.
  const isPasted = /Paste|Drop/.test(inputType) || (!isComposing && /^\d+\.\d+$/.test(data ?? ''))
  // scanners never delete text, so a deletion (`data` is null) starts a new run of keys
  if (target !== field || isPasted || data === null || at - run.lastKeyAt > MAX_KEY_PAUSE) {
    if (target !== field) word = ''
    run = new KeyRun()
    const into = target as Field
    field = isNumberField(into) || isRemarkField(into) ? into : undefined
    originalText = field?.value ?? ''
    rejectedText = ''
  }
  // ignore other fields: what is typed there may be a password
  if (!field) return
  const all = data ?? ''
  const text = all.replace(/[\r\n]+$/, '')
  const typed = isComposing && text.startsWith(word) ? text.slice(word.length) : text
  word = isComposing ? text : ''
  if (typed && !isPasted) run.add(typed, at)
  // text that is being composed can't be judged before it is complete
  const fits = isComposing || (text.length < 2 && !isPasted) || isSingleNumber(text)
  isWholeCode = text !== all && !isPasted && isEndOfScan(at)
  // after a rejected part, reject the rest too, or it would be taken for a price
  if (isWholeCode || (isNumberField(field) && (rejectedText || run.hasBarcodeLength || !fits)))
    rejectedText = run.text || text
}

/** Restores the field's earlier text before the field's component reads the rejected one. */
function undoRejectedText({ target }: Event): void {
  if (!field || target !== field || !rejectedText) return
  field.value = originalText
  selectText(field)
  if (isWholeCode) forwardCode()
  else reportStrayCode(rejectedText, false)
}

/** The text of a number field before an input method started composing. */
let textBeforeComposing = ''
const rememberText = ({ target }: Event) => {
  if (isNumberField(target as Field)) textBeforeComposing = (target as Field).value
}
/** Composed text can only be checked when it is complete. Without digits, as in 元, it doesn't change the number, so it may stay. */
function checkComposedText({ target, data }: CompositionEvent): void {
  const into = target as Field
  if (!isNumberField(into) || !/\d/.test(data) || isSingleNumber(data)) return
  into.value = textBeforeComposing
  selectText(into)
  reportStrayCode(data, false)
}

function handleEnter({ key, target, timeStamp: at }: KeyboardEvent): void {
  if (key !== 'Enter' || !field || target !== field || !isEndOfScan(at)) return
  rejectedText = ''
  field.value = originalText
  field.dispatchEvent(new Event('input', { bubbles: true }))
  forwardCode()
}

// tests load the classes of screens, and this file with them, without a DOM
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', checkTypedText, true)
  addEventListener('input', undoRejectedText, true)
  addEventListener('compositionstart', rememberText, true)
  addEventListener('compositionend', checkComposedText, true)
  addEventListener('keydown', handleEnter, true)
}
