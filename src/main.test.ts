// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"enableIframePageLoading": true, "handleDisabledFileLoadingAsSuccess": true}}
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { pressBack } from './platform/back-key'
import { currentScreen, screens } from './platform/navigation'
import { overlay, showSpinner, toastFailure } from './platform/overlay'
import { runtime } from './platform/runtime'
import { answerQuestion, openScreen } from './testing/desk'

const fetched = vi.fn()
let page = ''
vi.stubGlobal('fetch', async (address: string, options: RequestInit = {}) => {
  fetched(new URL(address, location.href).pathname, options.cache)
  return new Response(page)
})
const comeBackToApp: (() => void)[] = []
runtime.onShow = listener => void comeBackToApp.push(listener)
document.body.innerHTML = '<div id="app">…</div>'
await import('./main')

test('the app starts with the sign-in, and asks before it closes while labels are printed', async () => {
  await vi.waitFor(() => expect(document.querySelector('#app input[name=password]')).not.toBeNull())
  const quit = vi.spyOn(runtime, 'quit').mockReturnValue()
  overlay.backgroundWork = { text: '正在打印 0/3', stop() {} }
  pressBack()
  expect(await answerQuestion(false)).toBe('正在打印，退出后将中断打印，是否退出?')
  pressBack()
  await answerQuestion(true)
  await expect.poll(() => quit.mock.calls.length).toBe(1)
  overlay.backgroundWork = undefined
  pressBack()
  await expect.poll(() => quit.mock.calls.length).toBe(2)
})

test('after a night, all lists are reloaded, but not while the user edits a document', () => {
  const reload = vi.fn()
  const comeBackOn = (day: string) => {
    vi.setSystemTime(`${day} 08:00`)
    for (const listener of comeBackToApp) listener()
    return reload.mock.calls.length
  }
  const component = () => null
  currentScreen()!.onShow.add(reload)
  Object.assign(openScreen('/pages/other/tabEntry/index'), { component }).onShow.add(reload)
  expect([comeBackOn('2099-01-02'), comeBackOn('2099-01-02')]).toEqual([2, 2])
  Object.assign(openScreen('/pages/other/tabEntry/add'), { component })
  expect(comeBackOn('2099-01-03')).toBe(2)
  screens.pop()
  expect(comeBackOn('2099-01-03')).toBe(4)
})

test('if a file is missing or broken, the browser’s cache is updated, but never with the login page of a Wi-Fi network', async () => {
  document.head.innerHTML = '<link rel="stylesheet" href="/app.css"><link rel="modulepreload" href="/app.js">'
  const getFetchedFiles = async () => {
    fetched.mockClear()
    dispatchEvent(new Event('vite:preloadError'))
    await vi.waitFor(() => expect(fetched).toHaveBeenCalledWith('/app.js', 'reload'))
    await new Promise(resolve => setTimeout(resolve))
    return fetched.mock.calls.map(call => call.join(' ')).sort()
  }
  const broken = ['/app.css reload', '/app.js reload']
  page = 'Wi-Fi'
  expect(await getFetchedFiles()).toEqual(['/ no-store', ...broken])
  page = '<div id="app">'
  expect(await getFetchedFiles()).toEqual(['/ no-store', '/ reload', ...broken])
})

test('a mask covers the screen while the app waits; once its text is visible, it doesn’t flicker', async () => {
  vi.useFakeTimers()
  const getMask = () => document.querySelector('.mask')?.textContent.replace(/\s/g, '')
  const getMaskAfter = async (milliseconds: number) => {
    await vi.advanceTimersByTimeAsync(milliseconds)
    return getMask()
  }
  const cancel = vi.fn()
  const endShortWait = showSpinner('保存中', cancel)
  expect(await getMaskAfter(100)).toBe('保存中取消')
  document.querySelector<HTMLElement>('.mask button')!.click()
  expect(cancel).toHaveBeenCalledOnce()
  endShortWait()
  expect(await getMaskAfter(0)).toBeUndefined()

  const endWait = showSpinner('加载中')
  await getMaskAfter(300)
  endWait()
  expect(await getMaskAfter(50)).toBe('加载中')
  const endNextWait = showSpinner('打印中')
  expect(await getMaskAfter(100)).toBe('打印中')
  endNextWait()
  expect([await getMaskAfter(50), await getMaskAfter(60)]).toEqual(['打印中', undefined])
})

test('a toast hides the notices for a while, and the progress of background work has a button that stops it', async () => {
  const stop = vi.fn()
  Object.assign(overlay, {
    toast: '',
    notices: [{ text: '网络已断开' }],
    backgroundWork: { text: '正在打印 1/3', stop },
  })
  const getTexts = async () => {
    await nextTick()
    return [...document.querySelectorAll('.toast, .work')].map(
      ({ className, textContent }) => `${className}: ${textContent}`,
    )
  }
  expect(await getTexts()).toEqual(['work: 正在打印 1/3停止', 'toast waiting: 网络已断开'])
  document.querySelector<HTMLElement>('.work button')!.click()
  expect(stop).toHaveBeenCalledOnce()
  toastFailure('保存失败')
  expect(await getTexts()).toEqual(['work: 正在打印 1/3停止', 'toast failure: 保存失败'])
})
