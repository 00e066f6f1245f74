import { afterAll, afterEach, beforeEach, vi } from 'vitest'

// whatever a test has done to the clock ends with it; one that was set for all tests of a file goes on
let mocked: Date | null
beforeEach(() => {
  mocked = vi.getMockedSystemTime()
})
afterEach(() => {
  if (!mocked) vi.useRealTimers()
})

// a page's timers end with it, as in a browser: what fired later found no document
const { setTimeout } = globalThis
const timers: NodeJS.Timeout[] = []
Object.assign(globalThis, {
  setTimeout(...timer: Parameters<typeof setTimeout>) {
    timers.push(setTimeout(...timer))
    return timers.at(-1)
  },
})
afterAll(() => timers.forEach(clearTimeout))

// what a test waits for comes at once, but on a busy machine a second, the usual limit, may not be enough for it
const PATIENCE = 15_000
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = PATIENCE) => waitFor(callback, withPatience(options))
vi.waitUntil = (callback, options = PATIENCE) => waitUntil(callback, withPatience(options))

const withPatience = <Options extends object>(options: number | Options) =>
  typeof options === 'number' ? options : { timeout: PATIENCE, ...options }
