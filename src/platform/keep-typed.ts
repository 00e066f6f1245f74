import { CLOSE, KeyRun, plain } from './key-run'
import { selectText } from './select-text'
import { claims, NEXT_KEY, tellStray } from './stray-scans'

/*
 * A field for a number, and a popup's remark, keep what was typed there: a code that is scanned while they have the focus is no
 * price, and no word. What was pasted is what its user chose, and never a scan. Whatever draws such a field loads this.
 */

type Field = HTMLInputElement

const isNumber = (field?: Field) => field?.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemark = (field: Field) => field.matches('.popup textarea')

const ONE_NUMBER =
  /^([^\d.。]*(\d{1,3}([, ]\d{3})+|\d{1,11})|[¥ ]*(?=[.。]\d))([.。]\d+)?(?! *([百w]|[千k](?![克g])))[^\d万亿]*$/i
/**
 * Whether it is one number, as it stands in messages and tables. Those of "5元3个" and "2.5 3.0" would become one, "1.2万" isn't 1.2,
 * "①12.5" no 112.5, and 12 digits are a barcode.
 */
const isOne = (text: string) => !/\p{No}/u.test(text) && ONE_NUMBER.test(text.normalize('NFKC'))

let run = new KeyRun()
/** Where it is typed, and what that held before. */
let field: Field | undefined
let held = ''
/** An input method tells the whole word that it is composing each time. */
let word = ''
/** What the field doesn't take; some scanners send a whole code with its line break. */
let refused = ''
let hasEnded = false

/** Whether an Enter ends a scan now. A slow one has letters, or more digits than a price; in a remark, more than a telephone number. */
function endsScan(at: number): boolean {
  const isSlow = isNumber(field) ? run.isLong || /[^\d.,]/.test(plain(run.text)) : /^\d{12,}$/.test(run.text)
  const pause = at - run.last
  return run.isCode && (isSlow ? pause < NEXT_KEY : pause < CLOSE && run.isScan(at))
}

/** There may be a field for codes beneath. */
function handOn(): void {
  const { text } = run
  run = new KeyRun()
  if (!claims.code(text)) tellStray(text)
}

function comes({ target, timeStamp: at, data, inputType, isComposing }: InputEvent): void {
  // a keyboard's own clipboard tells what it pastes like a key: no key, and no barcode, is a figure with a point
  const isPasted = /Paste|Drop/.test(inputType) || (!isComposing && /^\d+\.\d+$/.test(data ?? ''))
  // no scanner takes anything back
  if (target !== field || isPasted || data === null || at - run.last > NEXT_KEY) {
    if (target !== field) word = ''
    run = new KeyRun()
    const into = target as Field
    field = isNumber(into) || isRemark(into) ? into : undefined
    held = field?.value ?? ''
    refused = ''
  }
  // what is typed elsewhere, such as a password, is nobody's business here
  if (!field) return
  const all = data ?? ''
  const text = all.replace(/[\r\n]+$/, '')
  const typed = isComposing && text.startsWith(word) ? text.slice(word.length) : text
  word = isComposing ? text : ''
  if (typed && !isPasted) run.add(typed, at)
  // a word that is being composed says more with each key
  const fits = isComposing || (text.length < 2 && !isPasted) || isOne(text)
  hasEnded = text !== all && !isPasted && endsScan(at)
  // the end of what wasn't taken would be a price of its own
  if (hasEnded || (isNumber(field) && (refused || run.isLong || !fits))) refused = run.text || text
}

/** Before the field's owner reads it. */
function came({ target }: Event): void {
  if (!field || target !== field || !refused) return
  field.value = held
  selectText(field)
  if (hasEnded) handOn()
  else tellStray(refused, false)
}

/** What stood there before a word that an input method composes. */
let before = ''
const composes = ({ target }: Event) => {
  if (isNumber(target as Field)) before = (target as Field).value
}
/** Such a word is whole only at its end. One without a digit, such as 元, changes no number. */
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

// a screen's class loads it without a page, too
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', comes, true)
  addEventListener('input', came, true)
  addEventListener('compositionstart', composes, true)
  addEventListener('compositionend', composed, true)
  addEventListener('keydown', pressed, true)
}
