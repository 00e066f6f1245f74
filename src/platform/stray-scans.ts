import { toast } from './overlay'

/** The longest time between two keys of a slow scanner, in milliseconds. Nobody means to type so much at a button. */
const NEXT_KEY = 300
const SHORTEST_CODE = 4

/** Whether what is typed goes into an element. */
export const takesText = (element: EventTarget | null): boolean =>
  element instanceof Element && element.matches('textarea, input:not([type=checkbox], [type=radio], [readonly])')

/**
 * A hand-held scanner types like a keyboard. A code that comes while no field takes it would be lost without a word, and
 * its Enter would press the button that was tapped last.
 */
export function watchStrayScans(): void {
  let code = ''
  let last = 0
  const typed = (event: KeyboardEvent) => {
    if (event.timeStamp - last > NEXT_KEY || takesText(event.target)) code = ''
    last = event.timeStamp
    if (takesText(event.target)) return
    if (event.key.length === 1) code += event.key
    if (event.key !== 'Enter') return
    if (code.length >= SHORTEST_CODE) {
      event.preventDefault()
      toast(`未录入${code}`, 3000)
    }
    code = ''
  }
  addEventListener('keydown', typed, true)
}
