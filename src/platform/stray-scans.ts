import { toastFailure } from './overlay'
import { selectText } from './select-text'

/** The longest time between two keys of a slow scanner, in milliseconds. After a longer pause, a new code or number starts. */
export const MAX_KEY_PAUSE = 300
/**
 * The length of the shortest codes. If this many characters arrive while no text field has the focus, they are a code, because nobody types
 * so many there on purpose.
 */
export const MIN_CODE_LENGTH = 4

/** Whether the user can type text into the element. */
export const isTextField = (element: EventTarget | null): boolean =>
  element instanceof Element &&
  element.matches('textarea, input:not([type=checkbox]):not([type=radio]):not([readonly])')

/** Placeholders that `own-keys.ts` replaces when it is loaded. The sign-in screen, which accepts no codes, works without that file. */
export const scanHandlers = {
  /** Called first for every key. Returns true for an Enter that needs no further handling. */
  handleKey: (_event: KeyboardEvent): boolean => false,
  /** Called when the user touches the screen or presses the back key, see `scans.ts`. */
  markScreenAsTouched: () => {},
  /** Moves a code to the scan field if it was scanned into another field, such as a price. Returns false if there is no scan field. */
  moveToScanField: (_code: string): boolean => false,
  /**
   * Adds a code that no field has accepted to the list of unknown codes. The list stays on the screen, while the toast about the code may
   * soon be replaced by another one.
   */
  addToUnknownCodes: (_code: string): void => {},
}

/**
 * Tells the user that a code wasn't entered, and that they have to tap a field first. Otherwise, they might think that the product doesn't
 * exist. The code also appears in the list of codes that weren't entered, unless `isListed` is false, for example after pasting.
 */
export function tellUserToTapFieldFirst(code: string, { isListed = true } = {}): void {
  // the text may be a password that the user typed without tapping the password field, so it must not appear on the screen
  const mayBePassword = isPasswordFieldVisible()
  if (isListed && !mayBePassword) scanHandlers.addToUnknownCodes(code)

  const whatFailed = mayBePassword ? '' : `未录入${code}，`
  toastFailure(`${whatFailed}请先点击要录入的位置`, 3000)
}

function isPasswordFieldVisible(): boolean {
  const passwordFields = document.querySelectorAll('[autocomplete$=password]')
  return [...passwordFields].some(field => field.getClientRects().length > 0)
}

/** The characters that have arrived outside of text fields since the last pause or Enter, probably from a scanner. */
let textOutsideFields = ''
let lastKeyAt = 0

/**
 * Reports a code that is scanned while no text field has the focus. Scanners type like a keyboard, so such a code would be lost without a
 * message.
 */
function reportCodeOutsideFields(event: KeyboardEvent): void {
  collectTextOutsideFields(event)
  if (isTextField(event.target) || event.key !== 'Enter') return

  const isCode = textOutsideFields.length >= MIN_CODE_LENGTH
  if (isCode) {
    // otherwise, the Enter would press the button that was tapped last
    event.preventDefault()
    tellUserToTapFieldFirst(textOutsideFields)
  }
  textOutsideFields = ''
}

/** Remembers the characters that arrive while no text field has the focus. Starts again after a pause, because that is a new code. */
function collectTextOutsideFields({ key, target, timeStamp }: KeyboardEvent): void {
  const isAfterPause = timeStamp - lastKeyAt > MAX_KEY_PAUSE
  lastKeyAt = timeStamp
  if (isAfterPause || isTextField(target)) textOutsideFields = ''

  const isCharacter = key.length === 1
  if (isCharacter && !isTextField(target)) textOutsideFields += key
}

/** Whether the element is a single-line field in which Enter starts a search. */
const isSearchField = (element: EventTarget | null): element is HTMLInputElement =>
  element instanceof Element && element.matches('input[enterkeyhint=search]')

/**
 * Whether an input method is still composing the text of this event. When the text is complete, it arrives again as a whole, with the event
 * `compositionend`, which has no `isComposing`.
 */
export const isStillComposing = (event: InputEvent | CompositionEvent): boolean =>
  'isComposing' in event && event.isComposing

/**
 * Submits a search field after text that ends in a line break. Many scanners send a line break instead of pressing Enter, and single-line
 * fields ignore it.
 */
function submitAfterLineBreak(event: InputEvent | CompositionEvent): void {
  const { target, data } = event
  const endsInLineBreak = /[\r\n]$/.test(data ?? '')
  if (!endsInLineBreak || !isSearchField(target) || isStillComposing(event)) return

  const { form } = target
  const options = { bubbles: true, cancelable: true }
  // browsers don't submit a form on a simulated Enter
  const submission = form ? new Event('submit', options) : new KeyboardEvent('keydown', { ...options, key: 'Enter' })
  // Wait until the field contains the text. The event above still has the time of the line break: `protected-fields.ts` recognizes a
  // scanned code by the time of its Enter.
  setTimeout(() => (form ?? target).dispatchEvent(submission))
}

/**
 * When a tap focuses a search field, selects its text, so that the next code replaces it. If the field already has the focus, selects
 * nothing: the user may have come back from another app to continue typing.
 */
function selectSearchTextOnFocus({ target }: Event): void {
  if (!isSearchField(target) || target === document.activeElement) return
  target.addEventListener('focus', () => selectText(target), { once: true })
}

/**
 * Reports codes that no field receives. In search fields, submits a code when its line break arrives, and selects the text on a tap. Also
 * calls `scanHandlers` for all keys and touches.
 */
export function watchForScansOutsideFields(): void {
  const handleKeyDown = (event: KeyboardEvent) => {
    const isHandled = scanHandlers.handleKey(event)
    if (!isHandled) reportCodeOutsideFields(event)
  }
  addEventListener('keydown', handleKeyDown, true)
  addEventListener('pointerdown', () => scanHandlers.markScreenAsTouched(), true)

  addEventListener('beforeinput', submitAfterLineBreak, true)
  addEventListener('compositionend', submitAfterLineBreak, true)
  addEventListener('mousedown', selectSearchTextOnFocus, true)
}
