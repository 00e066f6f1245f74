import { beforeEach, describe, expect, test, vi } from 'vitest'
import { dialogs } from '@/platform/dialogs'
import { NotAvailableError } from '@/platform/not-available'
import { overlay } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { autoUpdate, isNewerVersion } from './auto-update'

test.each([
  ['6.1.6', '6.0.5', true],
  ['5.2.0', '6.1.0', false],
  ['6.0.5', '6.0.5', false],
  ['6.0.10', '6.0.9', true],
  ['6.0.1', '6.0', false],
  ['6.x.2', '6.1.1', true],
  ['6.0.5', '', false],
])('%s announced, %s installed', (announced, installed, newer) =>
  expect(isNewerVersion(announced, installed)).toBe(newer),
)

describe('the offered update', () => {
  const download = vi.spyOn(runtime, 'downloadPackage')
  const install = vi.spyOn(runtime, 'installPackage')
  const quit = vi.spyOn(runtime, 'quit')

  const shown = () => dialogs[dialogs.length - 1]
  /** Waits for a dialog with this text, and closes it with the answer. */
  async function answer(text: string, confirmed?: true): Promise<void> {
    await vi.waitFor(() => expect(shown()?.props.text).toContain(text))
    shown()?.close(confirmed)
  }

  function announce(forceUpdates: unknown): void {
    storage.set('nowVersion', '6.0.5')
    storage.setJson('versionMsg', { systemVersion: '6.1.0', downloadUrl: '/a.apk', isForceUpdate: forceUpdates })
  }

  beforeEach(() => {
    dialogs.splice(0)
    overlay.toast = ''
    quit.mockReturnValue()
    install.mockResolvedValue()
    download.mockImplementation(async (_, progress) => {
      progress(50, 0)
      progress(50, 80)
      return '/tmp/a.apk'
    })
  })

  test('is downloaded, with a progress bar, and installed if the user accepts', async () => {
    announce(0)
    const update = autoUpdate()
    let finish!: (file: string) => void
    download.mockImplementation((_, progress) => {
      progress(50, 0)
      progress(50, 80)
      return new Promise(resolve => (finish = resolve))
    })
    await answer('此版本号：6.0.5\u00a0\u00a0\u00a0待更新版本号：6.1.0', true)
    await vi.waitFor(() => expect(shown()?.props.download).toEqual({ percent: 62 }))
    finish('/tmp/a.apk')
    await update
    expect([dialogs.length, install.mock.calls]).toEqual([0, [['/tmp/a.apk']]])
  })

  test('does not appear at the first start after an update, although the old version is still stored', async () => {
    announce(1)
    vi.spyOn(runtime, 'getInstalledVersion').mockResolvedValueOnce('6.1.0')
    await autoUpdate()
    expect(dialogs).toHaveLength(0)
  })

  test.each<[string, () => void]>([
    ['更新失败', () => download.mockRejectedValue(new Error('404'))],
    ['安装失败', () => install.mockRejectedValue(new Error('refused'))],
    ['当前设备不支持此功能', () => download.mockRejectedValue(new NotAvailableError())],
  ])('can fail: %s is shown, and the user can continue', async (message, fail) => {
    announce(1)
    fail()
    const update = autoUpdate()
    await answer('待更新版本号', true)
    await update
    expect([overlay.toast, dialogs.length]).toEqual([message, 0])
  })

  test('can be declined if it is optional; declining a mandatory one closes the app, and the back key cannot avoid that', async () => {
    announce('0')
    const optional = autoUpdate()
    await answer('待更新版本号')
    await optional
    expect([quit.mock.calls.length, dialogs.length]).toEqual([0, 0])

    announce('1')
    const forced = autoUpdate()
    await answer('待更新版本号')
    await answer('此版本为强制更新版本')
    await answer('此版本为强制更新版本', true)
    await forced
    expect(quit).toHaveBeenCalledOnce()
  })

  test('does not appear if the announced or the installed version is unknown', async () => {
    announce(1)
    storage.remove('nowVersion')
    await autoUpdate()
    storage.set('versionMsg', '{broken')
    await autoUpdate()
    expect(dialogs.length).toBe(0)
  })
})
