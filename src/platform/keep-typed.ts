import { CLOSE, KeyRun, NEXT_KEY, SHORTEST_BARCODE, SHORTEST_CODE } from './key-run'
import { claims, tellStray } from './stray-scans'

type Field = HTMLInputElement

const isNumber = (field: Field) => field.matches('[inputmode=decimal], [inputmode=numeric]')
const isRemark = (field: Field) => field.matches('.popup textarea')

/**
 * A field for a number, and a popup's remark, keep what was typed there: a code that is scanned while they have the focus is no
 * price, and no word.
 */
export function keepTyped(): void {
  let run = new KeyRun()
  /** Where it is typed, and what that held before. */
  let field: Field | undefined
  let held = ''
  /** An input method tells the whole word that it is composing each time. */
  let word = ''
  /** Some scanners send a whole code with its line break. */
  let hasEnded = false

  /** A short code is known by its Enter, which comes as fast as its keys: somebody may have chosen that text on the phone's keyboard. */
  function isScan(ends: boolean): boolean {
    const { text, isCode, isFast } = run
    if (!field || text.length < SHORTEST_CODE) return false
    if (isNumber(field)) return isCode && (ends || text.length >= SHORTEST_BARCODE)
    return ends && isFast && /^[!-~]+$/.test(text)
  }
  function handOn(): void {
    const { text } = run
    run = new KeyRun()
    if (!claims.code(text)) tellStray(text)
  }

  const comes = ({ target, timeStamp: at, data, isComposing, inputType }: InputEvent) => {
    // no scanner takes anything back
    if (target !== field || at - run.last > NEXT_KEY || data === null) {
      run = new KeyRun()
      const into = target as Field
      field = isNumber(into) || isRemark(into) ? into : undefined
      held = into.value
    }
    const text = data?.replace(/[\r\n]+$/, '') ?? ''
    hasEnded = data !== null && text !== data
    const typed = isComposing && text.startsWith(word) ? text.slice(word.length) : text
    if (typed) run.add(typed, at, inputType === 'insertFromPaste')
    word = isComposing ? text : ''
  }
  // before the field's owner reads it
  const came = ({ target }: Event) => {
    if (!field || target !== field || !isScan(hasEnded)) return
    field.value = held
    field.select()
    if (hasEnded) handOn()
    else tellStray(run.text)
  }
  const ends = (event: KeyboardEvent) => {
    const isEnd = event.key === 'Enter' && event.target === field && isScan(event.timeStamp - run.last < CLOSE)
    if (!field || !isEnd) return
    event.preventDefault()
    event.stopImmediatePropagation()
    hasEnded = false
    field.value = held
    handOn()
    field?.dispatchEvent(new Event('input', { bubbles: true }))
  }
  addEventListener('beforeinput', comes, true)
  addEventListener('input', came, true)
  addEventListener('keydown', ends, true)
}
