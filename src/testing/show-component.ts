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
    /** Taps the first button whose label contains the text. */
    tap(text: string) {
      const button = findButtons().find(one => getLabel(one).includes(text))
      if (!button) throw new Error(`no button ${text}; shown: ${findButtons().map(getLabel).join(', ')}`)
      button.click()
    },
  }
}

/** Shows the topmost dialog, whose buttons then close it. */
export function showTopDialog() {
  const dialog: Dialog = dialogs.at(-1)!
  const listeners = { onSuccess: (result: unknown) => dialog.close(result), onClose: () => dialog.close() }
  return showComponent(dialog.component, { ...dialog.props, ...listeners })
}
