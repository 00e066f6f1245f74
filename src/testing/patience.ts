import { afterAll, afterEach, beforeEach, vi } from 'vitest'

// Restore the real clock after each test, unless the test file has mocked the time for all its tests.
let mocked: Date | null
beforeEach(() => {
  mocked = vi.getMockedSystemTime()
})
afterEach(() => {
  if (!mocked) vi.useRealTimers()
})

// Clear all timers at the end of a test file, as a browser does when a page closes. Later, they would fail because there is no document.
const { setTimeout } = globalThis
const timers: NodeJS.Timeout[] = []
Object.assign(globalThis, {
  setTimeout(...timer: Parameters<typeof setTimeout>) {
    timers.push(setTimeout(...timer))
    return timers.at(-1)
  },
})
afterAll(() => timers.forEach(clearTimeout))

// Extend the default time limit of vi.waitFor and vi.waitUntil, because one second may not be enough on a busy machine.
const PATIENCE = 15_000
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, withPatience(options))
vi.waitUntil = (callback, options = PATIENCE) => waitUntil(callback, withPatience(options))

const withPatience = <Options extends object>(options: number | Options) =>
  typeof options === 'number' ? options : { timeout: PATIENCE, ...options }
