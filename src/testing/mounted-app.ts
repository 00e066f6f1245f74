import { beforeAll, beforeEach, expect, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import App from '@/App.vue'
import SignIn from '@/pages/index/index.vue'
import { setUpNavigation } from '@/platform/navigation'
import { findRoute } from '@/routes'
import { describeHtml } from './rendered-lines'

/**
 * Shows the whole app, for tests that go from screen to screen or open several dialogs. Tests of one component use `show` instead, which is
 * faster. Needs a test file with the environment happy-dom.
 */
export function useMountedApp(): void {
  beforeAll(() => {
    const app = createApp(App)
    // the screens of `openEditor` have no component
    app.config.warnHandler = message => message.includes('missing template') || console.warn(message)
    app.mount(document.body)
  })
  beforeEach(() => {
    // in the app, `main.ts` contains the route of the sign-in
    const signInRoute = { title: '', load: async () => SignIn }
    const findAnyRoute = (path: string) => (path === '/pages/index/index' ? signInRoute : findRoute(path))
    setUpNavigation({ findRoute: findAnyRoute, leaveApp() {} })
  })
}

/** Returns the name of a button, as screen readers do. */
const getName = (button: Element) => button.getAttribute('aria-label') ?? button.textContent.replace(/\s+/g, ' ').trim()

/** Returns the topmost button with this name. */
const findButton = (name: string) =>
  [...document.querySelectorAll('button')].reverse().find(button => getName(button) === name)

/** Waits until there is a button with this name, and taps it. */
export async function tap(name: string): Promise<void> {
  // a button of the previous screen may still be there
  await nextTick()
  await vi.waitFor(() => expect(findButton(name), `button ${name}`).toBeDefined(), { interval: 5 })
  // Vue ignores events that aren't newer than their listener
  await new Promise(resolve => setTimeout(resolve, 2))
  findButton(name)?.click()
  await nextTick()
}

/** Returns the names of the buttons that are marked as chosen. */
export const getChosenNames = (): string[] =>
  [...document.querySelectorAll('[aria-checked=true], [aria-pressed=true], [aria-current=true]')].map(getName)

/** Returns what the topmost screen or dialog shows, as `describeHtml` does. */
export const getShownLines = (): string[] =>
  describeHtml([...document.querySelectorAll('.screen, .host:not(.rests)')].at(-1)?.innerHTML ?? '')
