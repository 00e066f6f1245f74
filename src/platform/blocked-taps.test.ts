// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { show } from '@/testing/show'
import { blockScreen, stopEventsOnBlockedElements } from './beneath'
import DialogHost from './DialogHost.vue'
import { type Dialog, dialogs } from './dialogs'
import { createScreen, screens } from './navigation'
import { overlay, showSpinner } from './overlay'
import QuestionDialog from './QuestionDialog.vue'
import TapShield from './TapShield.vue'

beforeEach(() => {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'performance', 'requestAnimationFrame', 'cancelAnimationFrame'],
  })
  screens.splice(0, screens.length, createScreen('/menu'))
  overlay.lastUsedScreenId = undefined
})
afterEach(() => void dialogs.splice(0))

/** Returns for how many milliseconds taps are blocked from now on: anywhere, and at the spot that was tapped last. */
async function measureBlockedTimes() {
  const shield = document.querySelector<HTMLElement>('.shield')!
  await nextTick()
  // the times count from the moment when the change is drawn
  await vi.advanceTimersToNextFrame()
  const times = { anywhere: 0, atTappedSpot: 0 }
  for (let time = 0; shield.classList.contains('up') && time < 5000; time += 10) {
    times.atTappedSpot = time
    if (!shield.style.clipPath) times.anywhere = time
    await vi.advanceTimersByTimeAsync(10)
  }
  return [times.anywhere, times.atTappedSpot].map(time => Math.round(time / 50) * 50)
}
const fire = (target: EventTarget, name: string, place = 100) =>
  target.dispatchEvent(new MouseEvent(name, { bubbles: true, clientX: place, clientY: place }))
const open = (dialog: object = {}) => dialogs.push({ id: Math.random(), component: {}, ...dialog } as Dialog)

test('after the screen has changed, taps are blocked until the user can have seen the change', async () => {
  show(TapShield)
  open()
  expect(await measureBlockedTimes()).toEqual([150, 150])
  const tap = () => {
    fire(document.body, 'pointerdown')
    fire(document.body, 'pointerup')
  }
  tap()
  overlay.moveCount++
  expect(await measureBlockedTimes()).toEqual([300, 300])
  // practised users start typing on a keypad at once
  tap()
  open({ keypad: {} })
  expect(await measureBlockedTimes()).toEqual([150, 300])
  // another popup replaces the first one
  dialogs.splice(-1, 1, { ...dialogs.at(-1)!, id: -1 })
  expect((await measureBlockedTimes())[0]).toBe(150)
  // the user hasn't used the new screen yet, so they don't expect a question there
  dialogs.splice(0)
  screens.push(createScreen('/list'))
  await measureBlockedTimes()
  open({ keypad: {} })
  expect(await measureBlockedTimes()).toEqual([150, 150])
  open()
  expect(await measureBlockedTimes()).toEqual([150, 1150])
})

test('a tapped button is clicked even if it moves away from the finger', async () => {
  show(TapShield)
  const panel = document.body.appendChild(document.createElement('div'))
  const button = panel.appendChild(document.createElement('button'))
  const clicked = vi.fn()
  button.addEventListener('click', clicked)
  const tap = (clickedElement: Element, place = 100) => {
    fire(button, 'mousedown')
    fire(clickedElement, 'click', place)
    return clicked.mock.calls.length
  }
  expect([tap(button), tap(panel), tap(panel, 150)]).toEqual([1, 2, 2])
  open()
  await nextTick()
  expect(tap(panel)).toBe(2)
  await measureBlockedTimes()
  button.remove()
  expect(tap(panel)).toBe(2)
})

test('beneath a dialog, only the field for scanned codes can be used, and beneath a spinner only a search', async () => {
  stopEventsOnBlockedElements()
  const screen = document.body.appendChild(document.createElement('div'))
  screen.className = 'screen'
  screen.innerHTML =
    '<p><button id="a"></button><textarea data-opens-popups></textarea></p><button type="submit"></button>'
  const clicked: string[] = []
  screen.addEventListener('click', ({ target }) => clicked.push((target as Element).outerHTML.slice(1, 9)))
  const clickAll = () => {
    clicked.length = 0
    for (const element of screen.querySelectorAll<HTMLElement>('button, textarea')) element.click()
    return clicked.map(text => text.trim())
  }
  const unblock = blockScreen(screen)
  expect(clickAll()).toEqual(['textarea'])
  // also elements that appear later
  screen.prepend(document.createElement('button'))
  await new Promise(resolve => setImmediate(resolve))
  expect(clickAll()).toEqual(['textarea'])
  // the Tab key moves the focus into the dialog, but a tap beside the dialog leaves it where it is
  const dialog = document.body.appendChild(document.createElement('div'))
  dialog.className = 'host'
  const [button, field] = [screen.querySelector('button')!, screen.querySelector('textarea')!]
  button.focus()
  expect(document.activeElement).toBe(dialog)
  field.focus()
  button.click()
  expect(document.activeElement).toBe(field)
  unblock()
  expect(clickAll()).toHaveLength(4)

  const end = showSpinner()
  expect(clickAll()).toEqual(['button t'])
  end()
  expect(clickAll()).toHaveLength(4)
})

test('opening a dialog takes the focus from the tapped button, but not from the field for scanned codes', async () => {
  const [button, field] = ['button', 'textarea'].map(name => document.body.appendChild(document.createElement(name)))
  field!.inputMode = 'none'
  const close = vi.fn()
  open({ component: { render: () => '', emits: ['success', 'close'] }, props: {}, close })
  for (const element of [button!, field!]) {
    element.focus()
    const { unmount } = show(DialogHost, { dialog: dialogs[0], isHidden: false })
    expect(document.activeElement === element).toBe(element === field)
    unmount()
  }
  // another dialog on top hides this one from screen readers
  const { find } = show(DialogHost, { dialog: dialogs[0], isHidden: false })
  const isBeneath = () => find('.host')[0]!.getAttribute('aria-hidden')
  expect(isBeneath()).toBeNull()
  open()
  await nextTick()
  expect(isBeneath()).toBe('true')
})

test('a question shows its text with the important part in bold, and has the buttons that it needs', async () => {
  const [success, close] = [vi.fn(), vi.fn()]
  const ask = (props: object) =>
    show(QuestionDialog, { text: '删除A1吗?', onSuccess: success, onClose: close, ...props })
  const { getTexts, tap } = ask({ title: '提示', strong: 'A1' })
  expect(getTexts('section, b')).toEqual(['提示 删除 A1 吗? 取消 确定', 'A1'])
  await tap('取消')
  expect([close.mock.calls.length, success.mock.calls]).toEqual([1, []])
  await tap('确定')
  expect(success.mock.calls).toEqual([[true]])
  expect(ask({ cancelText: '返回', confirmText: '继续' }).getButtonLabels()).toEqual(['返回', '继续'])
  expect(ask({ noCancel: true }).getButtonLabels()).toEqual(['确定'])
})
