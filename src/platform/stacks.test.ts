import { beforeEach, expect, test, vi } from 'vitest'
import { pressBack } from './back-key'
import { ask, dialogs, hiddenDialog, openDialog } from './dialogs'
import { back, currentScreen, push, redirect, relaunch, returnTo, screens, setUpNavigation } from './navigation'
import { NOT_LOADED } from './not-available'
import {
  overlay,
  prepareToRepeatSuccessToast,
  runWithSpinner,
  showSpinner,
  toast,
  toastFailure,
  toastSuccess,
} from './overlay'
import { scanHandlers } from './stray-scans'

const leaveApp = vi.fn()
const paths = () => screens.map(({ path }) => path)

beforeEach(async () => {
  setUpNavigation({
    findRoute: path => (path === '/nowhere' ? undefined : { title: path, load: async () => ({}) }),
    leaveApp,
  })
  await relaunch('/menu')
})

test('screens are stacked, and a lower screen is told when it is on top again', async () => {
  const shown = vi.fn()
  const left = vi.fn()
  currentScreen()?.onShow.add(shown)
  await push('/list?id=1&name=%E7%B1%B3')
  expect(currentScreen()).toMatchObject({ path: '/list', query: { id: '1', name: '米' } })
  currentScreen()?.onLeave.add(left)
  await redirect('/add')
  expect(paths()).toEqual(['/menu', '/add'])
  expect([left.mock.calls.length, shown.mock.calls.length]).toEqual([1, 0])
  back()
  expect([paths(), shown.mock.calls.length]).toEqual([['/menu'], 1])
  await push('/nowhere')
  expect(paths()).toEqual(['/menu'])
})

test('returnTo goes back to an open screen, or opens it if it is missing', async () => {
  for (const path of ['/list', '/show', '/add']) await push(path)
  const shown = vi.fn()
  screens[1]?.onShow.add(shown)
  await returnTo('/list')
  expect([paths(), shown.mock.calls.length]).toEqual([['/menu', '/list'], 1])
  await returnTo('/other')
  expect(paths()).toEqual(['/menu', '/other'])
  // if it is open twice, the upper one is meant, and only the screens above it close
  for (const path of ['/list', '/show', '/list', '/add']) await push(path)
  const closed: string[] = []
  for (const { path, onLeave } of screens) onLeave.add(() => closed.push(path))
  await returnTo('/list')
  expect([paths(), closed]).toEqual([['/menu', '/other', '/list', '/show', '/list'], ['/add']])
  await relaunch('/login')
  expect(closed).toEqual(['/add', '/menu', '/other', '/list', '/show', '/list'])
  const [first] = screens
  await push('/list')
  await returnTo('/login')
  expect([screens.length, screens[0]]).toEqual([1, first])
})

test('if a screen cannot be loaded, the user stays where they are, and is told', async () => {
  const load = () => Promise.reject(new Error('offline'))
  setUpNavigation({ findRoute: () => ({ title: '', load }), leaveApp })
  for (const open of [push, redirect, relaunch]) {
    toast('')
    await open('/list')
    expect([paths(), overlay.toast, overlay.spinners]).toEqual([['/menu'], NOT_LOADED, []])
  }
})

test('a message stays for its own time, and only a success message is repeated after a reload', () => {
  vi.useFakeTimers()
  toast('A')
  vi.advanceTimersByTime(1500)
  toastSuccess('B')
  vi.advanceTimersByTime(1500)
  const repeat = prepareToRepeatSuccessToast()
  toastFailure('C')
  prepareToRepeatSuccessToast()()
  expect([overlay.toast, overlay.tone]).toEqual(['C', 'failure'])
  repeat()
  expect([overlay.toast, overlay.tone]).toEqual(['B', 'success'])
  vi.advanceTimersByTime(2000)
  expect(overlay.toast).toBe('')
})

test('while a spinner is shown, the back key cancels it if that is possible, and otherwise does nothing', async () => {
  await push('/list')
  const wait = (since: number) => {
    vi.spyOn(performance, 'now').mockReturnValueOnce(since)
    const end = showSpinner('加载中', () => end())
  }
  const saved = showSpinner('保存中...')
  wait(performance.now())
  pressBack()
  expect(overlay.spinners.length).toBe(1)
  pressBack()
  saved()
  wait(performance.now() - 1000)
  pressBack()
  expect([overlay.spinners.length, paths()]).toEqual([0, ['/menu', '/list']])
  // a spinner that isn't visible yet doesn't stop the back key
  for (const _ of [1, 2]) {
    wait(performance.now())
    pressBack()
    expect([overlay.spinners.length, paths(), leaveApp.mock.calls.length]).toEqual([0, ['/menu'], 0])
  }
  void openDialog({}, {})
  wait(performance.now())
  pressBack()
  expect(dialogs.length).toBe(0)
})

test('two quick taps open one screen, and going back cancels a screen that is still loading', async () => {
  await Promise.all([push('/list'), push('/list')])
  expect(paths()).toEqual(['/menu', '/list'])
  const opening = push('/add')
  back()
  await opening
  expect(paths()).toEqual(['/menu'])
})

test('a slowly loading screen shows a spinner, and can be cancelled', async () => {
  let arrive = (_: object) => {}
  const load = () => new Promise<object>(resolve => (arrive = resolve))
  setUpNavigation({ findRoute: () => ({ title: '', load }), leaveApp })
  // users with gloves tap twice: there must still be only one spinner to cancel
  const openings = [push('/slow'), push('/slow')]
  await vi.waitFor(() => expect(overlay.spinners).toMatchObject([{ text: '加载中' }]))
  overlay.spinners[0]?.cancel?.()
  expect(overlay.spinners).toEqual([])
  // the calls of `push` end even if the screen never loads
  await Promise.all(openings)
  arrive({})
  await Promise.resolve()
  expect(paths()).toEqual(['/menu'])
})

test('the back key first affects a spinner, then the topmost dialog, then the screen, and finally leaves the app', async () => {
  await push('/list')
  const answers = vi.fn()
  void openDialog({}, {}).then(() => answers('below'))
  void ask('?').then(answers)
  expect(dialogs[1]?.props).toEqual({ title: '提示', text: '?' })
  const endMask = showSpinner()
  pressBack()
  expect(dialogs.length).toBe(2)
  endMask()
  pressBack()
  await vi.waitFor(() => expect(answers).toHaveBeenCalledExactlyOnceWith(false))
  const onBack = vi.fn()
  Object.assign(dialogs[0]!, { onBack })
  pressBack()
  expect([onBack.mock.calls.length, dialogs.length]).toEqual([1, 1])
  dialogs[0]!.onBack = undefined
  pressBack()
  expect(dialogs.length).toBe(0)

  onBack.mockClear()
  Object.assign(currentScreen() ?? {}, { onBack })
  // the key shows that the user is looking at this screen, so typed numbers no longer belong to the last scanned code
  const marked = vi.spyOn(scanHandlers, 'markScreenAsTouched')
  overlay.lastUsedScreenId = undefined
  pressBack()
  expect([marked.mock.calls.length, overlay.lastUsedScreenId]).toEqual([1, currentScreen()?.id])
  expect([onBack.mock.calls.length, paths()]).toEqual([1, ['/menu', '/list']])
  back()
  pressBack()
  expect(leaveApp).toHaveBeenCalledOnce()
})

test('dialogs and spinners close with their screens', async () => {
  const answer = openDialog({}, {})
  const end = showSpinner()
  await relaunch('/login')
  expect(await answer).toBeUndefined()
  expect([dialogs.length, overlay.spinners.length]).toEqual([0, 0])
  end()
})

test('a dialog with `stays` reuses the elements of the last one, if no other dialog is using them, until the screen closes', async () => {
  const popup = { stays: true }
  await push('/list')
  void openDialog(popup, {})
  pressBack()
  const host = hiddenDialog.value?.elementsId
  void openDialog(popup, {})
  void openDialog(popup, {})
  expect([dialogs.map(dialog => dialog.elementsId === host), hiddenDialog.value]).toEqual([[true, false], undefined])
  pressBack()
  expect(hiddenDialog.value).toBeUndefined()
  pressBack()
  expect([dialogs.length, hiddenDialog.value?.elementsId]).toEqual([0, host])
  // a popup that is still open when its screen closes leaves nothing behind, either
  void openDialog(popup, {})
  back()
  expect([dialogs.length, hiddenDialog.value]).toEqual([0, undefined])

  await push('/list')
  void openDialog(popup, {})
  pressBack()
  back()
  expect(hiddenDialog.value).toBeUndefined()
})

test('the screen stays blocked until the last of several spinners has ended', async () => {
  const end = showSpinner('加载中')
  await expect(runWithSpinner('保存中...', () => Promise.reject(new Error('x')))).rejects.toThrow('x')
  expect(overlay.spinners).toMatchObject([{ text: '加载中' }])
  end()
})
