import { CLOSE, KeyRun, plain } from './key-run'
import { selectText } from './select-text'
import { claims, NEXT_KEY, tellStray } from './stray-scans'

/*
 * Protects number fields and the remark of a line popup from scanned codes. If a code is scanned while such a field has the focus, the
 * field keeps its text, and the code goes to the screen's scan field. Pasted text is never a scan, because the user has chosen it.
 * Every component that contains such a field has to import this file.
 */

type Field = HTMLInputElement

const isNumber = (field?: Field) => field?.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemark = (field: Field) => field.matches('.popup textarea')

const ONE_NUMBER =
  /^([^\d.。]*(\d{1,3}([, ]\d{3})+|\d{1,11})|[¥ ]*(?=[.。]\d))([.。]\d+)?(?! *([百w]|[千k](?![克g])))[^\d万亿]*$/i
/**
 * Whether a text copied from a message or a table contains exactly one number. Without this check, "5元3个" and "2.5 3.0" would each be
 * joined to one number, "1.2万" (12,000) would become 1.2, and "①12.5" 112.5. Twelve or more digits are a barcode.
 */
const isOne = (text: string) => !/\p{No}/u.test(text) && ONE_NUMBER.test(text.normalize('NFKC'))

let run = new KeyRun()
/** The protected field that has the focus, and its text before the current keys. */
let field: Field | undefined
let held = ''
/** The text that is being composed. An input method reports all of it again with each key. */
let word = ''
/** Text that the field must not accept. `hasEnded` is true if it is a whole code, sent together with its line break. */
let refused = ''
let hasEnded = false

/**
 * Whether an Enter at the time `at` ends a scanned code. Codes from slow scanners are recognized by letters or by their length: in a number
 * field they have more digits than a price, in a remark more than a phone number.
 */
function endsScan(at: number): boolean {
  const isSlow = isNumber(field) ? run.isLong || /[^\d.,]/.test(plain(run.text)) : /^\d{12,}$/.test(run.text)
  const pause = at - run.last
  return run.isCode && (isSlow ? pause < NEXT_KEY : pause < CLOSE && run.isScan(at))
}

/** Passes the code on to the screen's scan field. If there is none, tells the user that the code wasn't entered. */
function handOn(): void {
  const { text } = run
  run = new KeyRun()
  if (!claims.code(text)) tellStray(text)
}

function comes({ target, timeStamp: at, data, inputType, isComposing }: InputEvent): void {
  // Text from the clipboard of a keyboard app is reported like a typed key. But no single key and no barcode is a number with a decimal
  // point.
  const isPasted = /Paste|Drop/.test(inputType) || (!isComposing && /^\d+\.\d+$/.test(data ?? ''))
  // scanners never delete text, so a deletion (`data` is null) starts a new run of keys
  if (target !== field || isPasted || data === null || at - run.last > NEXT_KEY) {
    if (target !== field) word = ''
    run = new KeyRun()
    const into = target as Field
    field = isNumber(into) || isRemark(into) ? into : undefined
    held = field?.value ?? ''
    refused = ''
  }
  // ignore other fields: what is typed there may be a password
  if (!field) return
  const all = data ?? ''
  const text = all.replace(/[\r\n]+$/, '')
  const typed = isComposing && text.startsWith(word) ? text.slice(word.length) : text
  word = isComposing ? text : ''
  if (typed && !isPasted) run.add(typed, at)
  // text that is being composed can't be judged before it is complete
  const fits = isComposing || (text.length < 2 && !isPasted) || isOne(text)
  hasEnded = text !== all && !isPasted && endsScan(at)
  // after a rejected part, reject the rest too, or it would be taken for a price
  if (hasEnded || (isNumber(field) && (refused || run.isLong || !fits))) refused = run.text || text
}

/** Restores the field's earlier text before the field's component reads the rejected one. */
function came({ target }: Event): void {
  if (!field || target !== field || !refused) return
  field.value = held
  selectText(field)
  if (hasEnded) handOn()
  else tellStray(refused, false)
}

/** The text of a number field before an input method started composing. */
let before = ''
const composes = ({ target }: Event) => {
  if (isNumber(target as Field)) before = (target as Field).value
}
/** Composed text can only be checked when it is complete. Without digits, as in 元, it doesn't change the number, so it may stay. */
function composed({ target, data }: CompositionEvent): void {
  const into = target as Field
  if (!isNumber(into) || !/\d/.test(data) || isOne(data)) return
  into.value = before
  selectText(into)
  tellStray(data, false)
}

function pressed({ key, target, timeStamp: at }: KeyboardEvent): void {
  if (key !== 'Enter' || !field || target !== field || !endsScan(at)) return
  refused = ''
  field.value = held
  field.dispatchEvent(new Event('input', { bubbles: true }))
  handOn()
}

// tests load the classes of screens, and this file with them, without a DOM
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', comes, true)
  addEventListener('input', came, true)
  addEventListener('compositionstart', composes, true)
  addEventListener('compositionend', composed, true)
  addEventListener('keydown', pressed, true)
}
