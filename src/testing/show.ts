import { onTestFinished } from 'vitest'
import { type Component, createApp, h, nextTick, shallowReactive } from 'vue'

// biome-ignore lint/suspicious/noExplicitAny: each component passes other props to its slot
type Slot = (props: any) => string
/** Vue's types don't count components with a type parameter as components. */
type GenericComponent = (...args: never[]) => unknown

/**
 * Shows a component until the test ends. Tests that use this need the environment happy-dom. Properties of the returned `props` can be
 * changed. `slot` renders the content of the component.
 */
export function show(component: Component | GenericComponent, initialProps: Record<string, unknown> = {}, slot?: Slot) {
  const props = shallowReactive({ ...initialProps })
  const element = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(component as Component, props, slot && { default: slot }))
  // the server can send ids as numbers, although the types say that they are texts
  app.config.warnHandler = () => {}
  app.mount(element)
  onTestFinished(() => {
    app.unmount()
    element.remove()
  })

  const find = <E extends HTMLElement = HTMLElement>(selector: string) => [...element.querySelectorAll<E>(selector)]
  return {
    element,
    props,
    find,
    /** Returns the texts of the elements that match the selector, without spaces around them. */
    getTexts: (selector: string) => find(selector).map(({ textContent }) => textContent.trim()),
    /** Taps the button with this text or label, and waits until the requests that it sends have been answered by a mock. */
    async tap(label: string) {
      const button = find('button, [role=tab]').find(
        button => button.textContent.trim() === label || button.getAttribute('aria-label') === label,
      )
      if (!button) throw new Error(`no button ${label}: ${element.textContent}`)
      button.click()
      await settle()
    },
  }
}

/** Waits until mocked responses have arrived and the screen shows them. */
export async function settle(): Promise<void> {
  await new Promise(resolve => setImmediate(resolve))
  await nextTick()
}
