// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "enableIframePageLoading": true } }
import { beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import App from './App.vue'
import { settings } from './common/settings'
import Pages from './components/Pages.vue'
import { pressBack } from './platform/back-key'
import { push, relaunch, screens, setUpNavigation } from './platform/navigation'
import { findRoute, screenTitles } from './routes'

Object.assign(settings, { privacyAgreement: 'about:blank' })
vi.stubGlobal('fetch', async () => new Response('{"status":5000}'))
const problems: unknown[] = []
const app = createApp(App)
app.config.errorHandler = error => problems.push(error)
app.mount(document.body)

beforeEach(() => setUpNavigation({ findRoute, leaveApp: () => {} }))

/** Finds a button by its name. Takes the last one on the page, because that belongs to the top screen. */
const button = (name: string) =>
  [...document.querySelectorAll('button')]
    .reverse()
    .find(element => (element.getAttribute('aria-label') ?? element.textContent) === name)

test('every route opens a screen', { timeout: 180_000 }, async () => {
  for (const path of screenTitles.keys()) {
    await relaunch(path)
    await nextTick()
    expect(screens.map(screen => screen.path)).toEqual([path])
  }
  expect(problems).toEqual([])
})

// waits a moment after rendering, because Vue ignores events that are not newer than their listener
const drawn = async () => {
  await nextTick()
  await new Promise(resolve => setTimeout(resolve, 5))
}

test('the back key first closes the drop-down menu, and then works like the back button', async () => {
  const close = vi.fn()
  const save = vi.fn()
  const editor = () =>
    h(
      Pages,
      { isBack: true, title: '入库单', onClose: close },
      { statusBar: () => h('button', { onClick: save }, '保存') },
    )
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => editor }), leaveApp: () => {} })
  await relaunch('/beneath')
  await push('/editor')
  await drawn()

  button('更多')?.click()
  await drawn()
  expect(button('保存')).toBeDefined()
  pressBack()
  await drawn()
  expect([button('保存'), close.mock.calls.length]).toEqual([undefined, 0])

  button('更多')?.click()
  await drawn()
  button('保存')?.click()
  await drawn()
  expect([save.mock.calls.length, button('保存')]).toEqual([1, undefined])

  pressBack()
  button('返回')?.click()
  expect([close.mock.calls.length, screens.length]).toEqual([2, 2])
})
