import { onTestFinished } from 'vitest'
import { type Component, createApp } from 'vue'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { currentScreen, screenKey } from '@/platform/navigation'

/** Shows a component on the current screen until the test ends. For tests with happy-dom. */
export function showComponent(component: Component, props: Record<string, unknown> = {}) {
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(component, props).provide(screenKey, currentScreen()!)
  app.mount(root)
  onTestFinished(() => {
    app.unmount()
    root.remove()
  })

  const findButtons = () => [...root.querySelectorAll<HTMLElement>('button, [role=button]')]
  const getLabel = (button: Element) => button.getAttribute('aria-label') ?? button.textContent.trim()
  return {
    root,
    /** Returns the text that the user sees, with single spaces. */
    getText: () => root.textContent.replace(/\s+/g, ' ').trim(),
    getButtonLabels: () => findButtons().map(getLabel),
    /** Returns the labels and values of a form's rows. Values in brackets can't be changed. */
    getFormValues: () => Object.fromEntries([...root.querySelectorAll('.order-row')].map(describeFormRow)),
    /** Types a text into a row of a form, and leaves the field. Like in a browser, the text can't exceed the maximum length. */
    type(label: string, text: string) {
      const field = root.querySelector<HTMLInputElement>(`[aria-label="${label}"]`)!
      field.dispatchEvent(new Event('focus'))
      field.value = field.maxLength > 0 ? text.slice(0, field.maxLength) : text
      field.dispatchEvent(new InputEvent('input'))
      field.dispatchEvent(new Event('blur'))
    },
    /** Taps the first button whose label contains the text. */
    tap(text: string) {
      const button = findButtons().find(one => getLabel(one).includes(text))
      if (!button) throw new Error(`no button ${text}; shown: ${findButtons().map(getLabel).join(', ')}`)
      button.click()
    },
  }
}

/** Returns the label and the value of a form's row. */
function describeFormRow(row: Element): [label: string, value: string] {
  const label = row.querySelector('.label')!.textContent
  const unit = row.querySelector('.mark')?.textContent ?? ''
  const field = row.querySelector<HTMLInputElement>('input, textarea')
  if (field) return [label, field.value + unit]

  const value = (row.querySelector('[aria-checked=true], .text, span.value')?.textContent.trim() ?? '') + unit
  const button = row.querySelector<HTMLButtonElement>('[role=radio], button.value')
  const isEditable = button && !button.disabled && button.getAttribute('aria-disabled') !== 'true'
  return [label, isEditable ? value : `(${value})`]
}

/** Shows the topmost dialog, whose buttons then close it. */
export function showTopDialog() {
  const dialog: Dialog = dialogs.at(-1)!
  const listeners = { onSuccess: (result: unknown) => dialog.close(result), onClose: () => dialog.close() }
  return showComponent(dialog.component, { ...dialog.props, ...listeners })
}
