// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { listenForBackKey } from './back-key'
import { dialogs, openDialog } from './dialogs'
import { runtime } from './runtime'

/** The browser's history of the tab. The state of pages from other sites is "other". */
class TabHistory {
  constructor(
    public states: unknown[],
    public index = states.length - 1,
  ) {}
  get state() {
    return this.states[this.index] ?? null
  }
  get length() {
    return this.states.length
  }
  pushState(state: unknown) {
    this.states = [...this.states.slice(0, ++this.index), state]
  }
  replaceState(state: unknown) {
    this.states[this.index] = state
  }
  go(steps: number) {
    this.index += steps
    if (this.state !== 'other') dispatchEvent(new Event('popstate'))
  }
  back() {
    this.go(-1)
  }
}

/** The entries that the app adds to the history. The back key goes through them instead of leaving the app. */
const spareEntries = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]

/** Opens a dialog. Returns whether the browser's back key closes it, and the app then returns to the last entry. */
async function closesDialog(tab: TabHistory): Promise<boolean> {
  void openDialog({}, {})
  document.body.click()
  tab.back()
  return dialogs.length === 0 && tab.state === spareEntries.at(-1)
}

const listeners: [string, EventListener][] = []
const { addEventListener: listen } = globalThis
/** Loads the app in a tab with this history. */
function load(tab: TabHistory): TabHistory {
  vi.stubGlobal('history', tab)
  vi.stubGlobal('addEventListener', (name: string, listener: EventListener, options?: AddEventListenerOptions) => {
    listeners.push([name, listener])
    listen(name, listener, options)
  })
  vi.useFakeTimers()
  listenForBackKey()
  dispatchEvent(new Event('load'))
  vi.runAllTimers()
  return tab
}
afterEach(() => {
  for (const [name, listener] of listeners.splice(0))
    for (const all of [true, false]) removeEventListener(name, listener, all)
  vi.unstubAllGlobals()
  dialogs.splice(0)
})

test.each<[string, TabHistory, number]>([
  ['in a new tab', new TabHistory([undefined]), 0],
  ['after another page', new TabHistory(['other', undefined]), 1],
  ['after the browser has restored the tab', new TabHistory(['other', 0, ...spareEntries]), 1],
  ['if the browser has removed the oldest entries of a long history', new TabHistory(spareEntries.slice(4)), 0],
])('the back key closes one dialog after the other %s, and leaves the app after that', async (_, tab, firstEntry) => {
  load(tab)
  expect(tab.index).toBe(firstEntry)
  for (let times = 0; times < 12; times++) expect(await closesDialog(tab)).toBe(true)
  // the user has typed another address, such as that of a screen
  tab.pushState(null)
  dispatchEvent(new Event('popstate'))
  expect(await closesDialog(tab)).toBe(true)
})

test('quitting the app returns to the page from which the user has opened it', () => {
  const tab = load(new TabHistory(['other', undefined]))
  document.body.click()
  runtime.quit()
  expect(tab.index).toBe(0)
})
