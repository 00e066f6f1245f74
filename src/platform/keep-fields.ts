import { hold, isToBeReplaced, selectText, type TextField } from './select-text'

/** What has the focus as far as anybody was told. */
let holder: EventTarget | undefined

function leave(event: Event): void {
  if (event.target === document.activeElement) event.stopPropagation()
  else if (event.target === holder) holder = undefined
}

function come(event: Event): void {
  if (event.target === event.currentTarget) comeBack()
  else if (event.target === holder) event.stopPropagation()
  else holder = event.target!
}

/** The window has the focus again. */
function comeBack(): void {
  const field = holder
  if (!field) return
  if (field === document.activeElement) {
    goOn(field as TextField)
    return
  }
  holder = undefined
  field.dispatchEvent(new FocusEvent('blur'))
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

/**
 * The phone may have put its keyboard away. The tap that brings it back isn't meant for the place in front of what stands there; and
 * what was to be replaced as the call came still is. What he has selected himself, to copy it, isn't.
 */
function goOn(field: TextField): void {
  const { value } = field
  const isMarked = isToBeReplaced(field)
  const tap = ({ target }: Event) => {
    if (target !== field || field.value !== value) return
    if (isMarked) return selectText(field)
    hold(field, () => {
      if (field.selectionEnd === 0) field.setSelectionRange(value.length, value.length)
    })
  }
  addEventListener('pointerdown', tap, { capture: true, once: true })
}

/**
 * Who takes a call, or looks something up in another app, hasn't left his field: he goes on with what he has begun there. The
 * browser tells the field that it loses the focus, and that it gets it back: nobody hears of that. Where something has taken the
 * focus from it meanwhile, it is told once the user is back.
 */
export function keepFields(): void {
  for (const name of ['blur', 'focusout']) addEventListener(name, leave, true)
  addEventListener('focus', come, true)
}
