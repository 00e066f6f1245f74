import { toastFailure } from './overlay'
import { selectText } from './select-text'

/** The longest time between two keys of a slow scanner, in milliseconds. */
export const MAX_KEY_PAUSE = 300
/** The length of the shortest codes. Nobody types so many characters on purpose while no text field has the focus. */
export const MIN_CODE_LENGTH = 4

/** Whether the user can type text into the element. */
export const isTextField = (element: EventTarget | null): boolean =>
  element instanceof Element &&
  element.matches('textarea, input:not([type=checkbox]):not([type=radio]):not([readonly])')

/** Handlers that `own-keys.ts` sets when it is loaded. */
export const scanHandlers = {
  handleKey: (_event: KeyboardEvent): boolean => false,
  handleTouch: () => {},
  /** Takes a code that was scanned into a field for something else. Returns false if the screen has no scan field. */
  handleCode: (_code: string): boolean => false,
  /** Lists a code that no field has accepted, since the next message may replace the toast at once. */
  listLostCode: (_code: string): void => {},
}

/**
 * Tells the user that a code wasn't entered and that they have to tap a field first. Without that second part, the message would read as
 * if the product were unknown. If the code `isWhole`, it also stays listed after the toast.
 */
export function reportStrayCode(code: string, isWhole = true): void {
  // if the screen has a password field, the text may be a password that was typed beside it: don't show it
  const secrets = document.querySelectorAll('[autocomplete$=password]')
  const isSecret = [...secrets].some(field => field.getClientRects().length > 0)
  if (isWhole && !isSecret) scanHandlers.listLostCode(code)
  toastFailure(`${isSecret ? '' : `未录入${code}，`}请先点击要录入的位置`, 3000)
}

/**
 * Reports codes that are scanned while no text field has the focus. Scanners type like a keyboard, so such a code would be lost without a
 * message, and its Enter would press the button that was tapped last.
 */
export function watchStrayScans(): void {
  let code = ''
  let last = 0
  const typed = (event: KeyboardEvent) => {
    if (scanHandlers.handleKey(event)) return
    const { key, target, timeStamp: at } = event
    if (isTextField(target) || at - last > MAX_KEY_PAUSE) code = ''
    last = at
    if (isTextField(target)) return
    if (key === 'Enter') {
      if (code.length >= MIN_CODE_LENGTH) {
        event.preventDefault()
        reportStrayCode(code)
      }
      code = ''
    } else if (key.length === 1) code += key
  }
  addEventListener('keydown', typed, true)
  addEventListener('pointerdown', () => scanHandlers.handleTouch(), true)
  watchSearches()
}

/** Whether the element is a single-line field in which Enter starts a search. */
const isSearchField = (element: EventTarget | null): element is HTMLInputElement =>
  element instanceof Element && element.matches('input[enterkeyhint=search]')

function watchSearches(): void {
  // Many scanners send a code as one text that ends in a line break. Single-line fields drop the line break, so send them an Enter.
  const came = ({ target, data, cancelable }: InputEvent | CompositionEvent) => {
    // text that is still being composed comes again when the composition ends
    if (!cancelable || !/[\r\n]$/.test(data ?? '') || !isSearchField(target)) return
    const terms = { bubbles: true, cancelable: true }
    const enter = target.form ? new Event('submit', terms) : new KeyboardEvent('keydown', { ...terms, key: 'Enter' })
    // the field doesn't contain the text yet
    setTimeout(() => (target.form ?? target).dispatchEvent(enter))
  }
  // Tapping into a search field selects its text, so that the next code replaces it. A field keeps the focus while the user is in
  // another app, so a tap after that doesn't select: they continue typing.
  const press = ({ target }: Event) => {
    if (!isSearchField(target) || target === document.activeElement) return
    target.addEventListener('focus', () => selectText(target), { once: true })
  }
  addEventListener('beforeinput', came, true)
  addEventListener('compositionend', came, true)
  addEventListener('mousedown', press, true)
}
