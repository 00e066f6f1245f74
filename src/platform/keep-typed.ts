import { KeyRun, SHORTEST_BARCODE } from './key-run'
import { claims, NEXT_KEY, tellStray } from './stray-scans'

/*
 * A field for a number, and a popup's remark, keep what was typed there: a code that is scanned while they have the focus is no
 * price, and no word. Whatever draws such a field loads this.
 */

type Field = HTMLInputElement

const isNumber = (field: Field) => field.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemark = (field: Field) => field.matches('.popup textarea')

let run = new KeyRun()
/** Where it is typed, and what that held before. */
let field: Field | undefined
let held = ''
/** An input method tells the whole word that it is composing each time. */
let word = ''
/** Some scanners send a whole code with its line break. */
let hasEnded = false

/**
 * A short code is known by an Enter as fast as its keys: else somebody may have chosen that text on the phone's keyboard. Two cells
 * out of a table are no number either.
 */
function isScan(ends: boolean): boolean {
  const { text, isCode, isFast } = run
  if (!field || text.length < 2) return false
  if (isNumber(field)) return (isCode && (ends || text.length >= SHORTEST_BARCODE)) || /\d[\t\r\n]+\d/.test(text)
  // a slow scanner's barcode is longer than a telephone number
  return ends && (isFast ? /^[!-~]+$/ : /^\d{12,}$/).test(text)
}

function handOn(isTold = false): void {
  const { text } = run
  run = new KeyRun()
  if (!claims.code(text) && !isTold) tellStray(text)
}

function comes({ target, timeStamp: at, data, isComposing }: InputEvent): void {
  // no scanner takes anything back
  if (target !== field || at - run.last > NEXT_KEY || data === null) {
    if (target !== field) word = ''
    run = new KeyRun()
    const into = target as Field
    field = isNumber(into) || isRemark(into) ? into : undefined
    held = field?.value ?? ''
  }
  // what is typed elsewhere, such as a password, is nobody's business here
  if (!field) return
  const text = data?.replace(/[\r\n]+$/, '') ?? ''
  hasEnded = data !== null && text !== data
  const typed = isComposing && text.startsWith(word) ? text.slice(word.length) : text
  if (typed) run.add(typed, at)
  word = isComposing ? text : ''
}

/** Before the field's owner reads it. */
function came({ target }: Event): void {
  if (!field || target !== field || !isScan(hasEnded)) return
  field.value = held
  field.select()
  if (hasEnded) handOn()
  else tellStray(run.text)
}

function pressed(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || !field || event.target !== field) return
  const { timeStamp: at } = event
  if (!isScan(run.isFast ? run.endsAtOnce(at) : at - run.last < NEXT_KEY)) return
  // a long one was put right as it came
  const isTold = isScan(false)
  if (!isTold) {
    field.value = held
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  handOn(isTold)
}

// a screen's class loads it without a page, too
if (typeof document !== 'undefined') {
  addEventListener('beforeinput', comes, true)
  addEventListener('input', came, true)
  addEventListener('keydown', pressed, true)
}
