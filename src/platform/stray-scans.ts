import { toastFailure } from './overlay'
import { selectText } from './select-text'

/** The longest time between two keys of a slow scanner, in milliseconds. Nobody means to type so much at a button. */
export const NEXT_KEY = 300
export const SHORTEST_CODE = 4

/** Whether what is typed goes into an element. */
export const takesText = (element: EventTarget | null): boolean =>
  element instanceof Element &&
  element.matches('textarea, input:not([type=checkbox]):not([type=radio]):not([readonly])')

/**
 * Whoever has a use for keys of his own, such as a popup with a keypad, says here whether he takes one. He hears of each touch,
 * too: the user looks at the screen then.
 */
export const claims = {
  key: (_event: KeyboardEvent): boolean => false,
  touch: () => {},
  /** Takes a code that has come into a field which takes none; false where nobody waits for codes. */
  code: (_code: string): boolean => false,
  /** Keeps in sight what nobody has taken: the next message may come at once. */
  lost: (_code: string): void => {},
}

/** Without the second half it would read as if the goods weren't known. It is kept in sight once it `isWhole`. */
export function tellStray(code: string, isWhole = true): void {
  // where a password can be entered, what was typed beside its field may be one
  const secrets = document.querySelectorAll('[autocomplete$=password]')
  const isSecret = [...secrets].some(field => field.getClientRects().length > 0)
  if (isWhole && !isSecret) claims.lost(code)
  toastFailure(`${isSecret ? '' : `未录入${code}，`}请先点击要录入的位置`, 3000)
}

/**
 * A hand-held scanner types like a keyboard. A code that comes while no field takes it would be lost without a word, and
 * its Enter would press the button that was tapped last.
 */
export function watchStrayScans(): void {
  let code = ''
  let last = 0
  const typed = (event: KeyboardEvent) => {
    if (claims.key(event)) return
    const { key, target, timeStamp: at } = event
    if (takesText(target) || at - last > NEXT_KEY) code = ''
    last = at
    if (takesText(target)) return
    if (key === 'Enter') {
      if (code.length >= SHORTEST_CODE) {
        event.preventDefault()
        tellStray(code)
      }
      code = ''
    } else if (key.length === 1) code += key
  }
  addEventListener('keydown', typed, true)
  addEventListener('pointerdown', () => claims.touch(), true)
  watchSearches()
}

/** Whether Enter searches in a field of one line. */
const searches = (element: EventTarget | null): element is HTMLInputElement =>
  element instanceof Element && element.matches('input[enterkeyhint=search]')

function watchSearches(): void {
  // Many scanners send a code as one text that ends in a line break. A field of one line drops that: it is an Enter.
  const came = ({ target, data, cancelable }: InputEvent | CompositionEvent) => {
    // a word that is being composed comes again when it is done
    if (!cancelable || !/[\r\n]$/.test(data ?? '') || !searches(target)) return
    const terms = { bubbles: true, cancelable: true }
    const enter = target.form ? new Event('submit', terms) : new KeyboardEvent('keydown', { ...terms, key: 'Enter' })
    // the text isn't there yet
    setTimeout(() => (target.form ?? target).dispatchEvent(enter))
  }
  // The tap that leads into the field selects what stands there: the next code takes its place. Who comes back from another app has
  // never left it, and goes on with his word.
  const press = ({ target }: Event) => {
    if (!searches(target) || target === document.activeElement) return
    target.addEventListener('focus', () => selectText(target), { once: true })
  }
  addEventListener('beforeinput', came, true)
  addEventListener('compositionend', came, true)
  addEventListener('mousedown', press, true)
}
