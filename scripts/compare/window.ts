// Simulates a phone's browser without a real screen. Its clock only runs while the simulated user waits, so that a busy machine doesn't
// change the results.
import { mock } from 'node:test'
import { Window } from 'happy-dom'
import { populateGlobal } from 'vitest/runtime'

populateGlobal(globalThis, new Window({ url: 'http://localhost/', width: 390, height: 844 }), { bindFunctions: true })

const morning = new Date(2026, 2, 18, 10).getTime()
mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: morning })
// without a delay, the mocked `setTimeout` runs its callback too late, or never
const { setTimeout: mocked } = globalThis
globalThis.setTimeout = ((run: () => void, delay = 0, ...args: []) => mocked(run, delay, ...args)) as typeof setTimeout
performance.now = () => Date.now() - morning
globalThis.requestAnimationFrame = draw => Number(setTimeout(() => draw(performance.now()), 16))
globalThis.cancelAnimationFrame = clearTimeout
let randomCount = 0
Math.random = () => (++randomCount * 0.618034) % 1
