import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Dialog, dialogs } from './dialogs'
import { overlay, toast } from './overlay'
import { removeFromUnknownCodes, reportUnknownCode, startRemovingUnknownCodes } from './unknown-codes'

const listed = () => overlay.unknownCodes?.text
const NOT_FOUND = '未查询到商品：'
const wait = (milliseconds: number) => vi.advanceTimersByTime(milliseconds)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.runAllTimers()
  dialogs.splice(0)
  overlay.unknownCodes = undefined
})

test('the list groups codes by reason, and a repeated code keeps its typed number but gets its latest reason', () => {
  reportUnknownCode({ reason: '查询失败：', code: 'A1' })
  reportUnknownCode({ reason: NOT_FOUND, code: 'A2' })
  reportUnknownCode({ reason: NOT_FOUND, code: 'A1' })
  expect(listed()).toBe('未查询到商品：A2、A1')
  // the number was typed after the code, which keeps its reason
  reportUnknownCode({ reason: '未录入', code: 'A1', typedNumber: '5' })
  reportUnknownCode({ reason: '未录入', code: 'A1', typedNumber: '7' })
  expect(listed()).toBe('未查询到商品：A2、A1 5；未录入A1 7')
  // the toast repeats the recent codes, because it has replaced their toasts
  expect(overlay.toast).toBe(listed())
  wait(2999)
  reportUnknownCode({ reason: NOT_FOUND, code: 'A3' })
  wait(2999)
  reportUnknownCode({ reason: NOT_FOUND, code: 'A4' })
  expect(overlay.toast).toBe('未查询到商品：A3、A4')
  removeFromUnknownCodes('A1')
  expect(listed()).toBe('未查询到商品：A2、A3、A4')
})

test('after a touch, the list stays for as long as the user needs to read it, not counting the time when it is covered', () => {
  reportUnknownCode({ reason: NOT_FOUND, code: 'A1' })
  wait(10_000)
  startRemovingUnknownCodes()
  wait(1000)
  toast('已保存', 2000)
  wait(3000)
  // another touch doesn't prolong the time
  startRemovingUnknownCodes()
  expect(listed()).toBeDefined()
  wait(1000)
  expect(listed()).toBeUndefined()

  // a code that arrives while the user is reading waits for the next touch
  reportUnknownCode({ reason: NOT_FOUND, code: 'A1' })
  startRemovingUnknownCodes()
  reportUnknownCode({ reason: NOT_FOUND, code: 'A2' })
  wait(20_000)
  expect(listed()).toBe('未查询到商品：A1、A2')

  // after a touch in a popup over the list, the user needs the full time once the popup has closed
  startRemovingUnknownCodes()
  wait(5000)
  dialogs.push({ component: {} } as Dialog)
  startRemovingUnknownCodes()
  dialogs.pop()
  wait(5500)
  expect(listed()).toBeDefined()
  wait(1000)
  expect(listed()).toBeUndefined()
})
