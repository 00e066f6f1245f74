import { afterAll, afterEach, beforeEach, vi } from 'vitest'

// Restore the real clock after each test, unless the test file has mocked the time for all its tests.
let mocked: Date | null
beforeEach(() => {
  mocked = vi.getMockedSystemTime()
})
afterEach(() => {
  if (!mocked) vi.useRealTimers()
})

// Let timers up to a second run about ten times as fast, in the same order, because the app often waits: it asks every second whether a
// server task has finished, for example. Very short pauses stay, because they make sure that an event is newer than its listener. Longer
// delays stay, too: a test needs time to read a toast, and a request may take long on a busy machine.
const shortenDelay = (delay: number) => (delay <= 10 || delay > 1000 ? delay : 10 + delay / 10)

// Clear all timers at the end of a test file, as a browser does when a page closes. Later, they would fail because there is no document.
const { setTimeout } = globalThis
const timers: NodeJS.Timeout[] = []
Object.assign(globalThis, {
  setTimeout(callback: () => void, delay = 0, ...values: []) {
    timers.push(setTimeout(callback, shortenDelay(delay), ...values))
    return timers.at(-1)
  },
})
afterAll(() => timers.forEach(clearTimeout))

// Extend the default time limit of vi.waitFor and vi.waitUntil, because one second may not be enough on a busy machine. Check more often
// than every 50 ms, because timers are faster, too.
const PATIENCE = 15_000
const INTERVAL = 10
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, withPatience(options))
vi.waitUntil = (callback, options = PATIENCE) => waitUntil(callback, withPatience(options))

const withPatience = <Options extends object>(options: number | Options) => ({
  ...{ timeout: PATIENCE, interval: INTERVAL },
  ...(typeof options === 'number' ? { timeout: options } : options),
})
