import { onTestFinished } from 'vitest'
import { type Component, createApp, h, nextTick, shallowReactive } from 'vue'
import { dialogKey, dialogs } from '@/platform/dialogs'
import { currentScreen, screenKey } from '@/platform/navigation'

// biome-ignore lint/suspicious/noExplicitAny: each component passes other props to its slot
type Slot = (props: any) => string
/** Vue's types don't count components with a type parameter as components. */
type GenericComponent = (...args: never[]) => unknown

// Tests may replace the timers of the browser, but responses of mocks still need time to arrive.
const { setImmediate } = globalThis

/**
 * Shows a component until the test ends, on the current screen and in the topmost dialog, if there are any. Tests that use this need the
 * environment happy-dom. Properties of the returned `props` can be changed. `slot` renders the content of the component.
 */
export function show(component: Component | GenericComponent, initialProps: Record<string, unknown> = {}, slot?: Slot) {
  const props = shallowReactive({ ...initialProps })
  const element = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(component as Component, props, slot && { default: slot }))
  // the server can send ids as numbers, although the types say that they are texts
  app.config.warnHandler = () => {}
  const [screen, dialog] = [currentScreen(), dialogs.at(-1)]
  if (screen) app.provide(screenKey, screen)
  if (dialog) app.provide(dialogKey, dialog)
  app.mount(element)

  const unmount = () => {
    if (element.isConnected) app.unmount()
    element.remove()
  }
  onTestFinished(unmount)

  const find = <E extends HTMLElement = HTMLElement>(selector: string) => [...element.querySelectorAll<E>(selector)]
  const findButtons = () => find('button, [role=button], [role=tab]')
  return {
    element,
    props,
    unmount,
    find,
    /** Returns all texts of the component, or those of the elements that match the selector. */
    getText: () => getText(element),
    getTexts: (selector: string) => find(selector).map(getText),
    getButtonLabels: () => findButtons().map(getLabel),
    /** Taps the button with this text or label. If there is none, taps the first button that contains the text. */
    async tap(text: string) {
      const buttons = findButtons()
      const button =
        buttons.find(button => [getLabel(button), getText(button)].includes(text)) ??
        buttons.find(button => getText(button).includes(text))
      if (!button) throw new Error(`no button ${text}; there are: ${buttons.map(getLabel).join(', ')}`)
      button.click()
      await settle()
    },
    /** Types a text into the first field that matches the selector, and leaves the field. */
    async type(selector: string, text: string) {
      const [field] = find<HTMLInputElement>(selector)
      if (!field) throw new Error(`no field ${selector}: ${getText(element)}`)
      field.dispatchEvent(new Event('focus'))
      // like in a browser, the text can't exceed the maximum length
      field.value = field.maxLength > 0 ? text.slice(0, field.maxLength) : text
      field.dispatchEvent(new InputEvent('input'))
      field.dispatchEvent(new Event('blur'))
      await settle()
    },
  }
}

/** Shows the topmost dialog. Its buttons then close it, as in the app. */
export function showTopDialog() {
  const dialog = dialogs.at(-1)!
  const listeners = { onSuccess: (result: unknown) => dialog.close(result), onClose: () => dialog.close() }
  return show(dialog.component, { ...dialog.props, ...listeners })
}

/** Returns the texts in an element, separated by single spaces. */
export function getText(element: Node): string {
  const texts = element.nodeType === Node.TEXT_NODE ? [element.textContent] : [...element.childNodes].map(getText)
  return texts.join(' ').replace(/\s+/g, ' ').trim()
}

/** Returns the name of a button, as screen readers do. */
const getLabel = (button: Element) => button.getAttribute('aria-label') ?? getText(button)

/** Waits until mocked responses have arrived and the screen shows them. */
export async function settle(): Promise<void> {
  await new Promise(resolve => setImmediate(resolve))
  await nextTick()
}
