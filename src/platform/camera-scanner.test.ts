// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { show } from '@/testing/show'
import CameraScanner from './CameraScanner.vue'
import { dialogs } from './dialogs'
import { NOT_LOADED, NotAvailableError } from './not-available'
import { overlay } from './overlay'
import { scanCode, scanner } from './scanner'

const detect = vi.hoisted(() => vi.fn())
vi.mock('barcode-detector/ponyfill', () => ({
  BarcodeDetector: class {
    detect = detect
  },
  prepareZXingModule() {},
}))

const stop = vi.fn()
const getUserMedia = vi.fn()
const success = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(navigator, { mediaDevices: { getUserMedia } })
  getUserMedia.mockResolvedValue({ getTracks: () => [{ stop }] })
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue()
  Object.defineProperty(HTMLMediaElement.prototype, 'srcObject', { value: null, writable: true, configurable: true })
})

async function open(...pictures: string[][]) {
  for (const codes of pictures) detect.mockResolvedValueOnce(codes.map(rawValue => ({ rawValue })))
  detect.mockResolvedValue([])
  const camera = show(CameraScanner, { onSuccess: success })
  await vi.advanceTimersByTimeAsync(1000)
  return camera
}

test('a code counts once two pictures in a row show it, because a single one may be misread', async () => {
  const { unmount } = await open(['6901'], [], ['6901'], ['6907'], ['6902'], ['6902'], ['6902'])
  expect(success.mock.calls).toEqual([['6902']])
  expect(getUserMedia.mock.lastCall?.[0].video).toMatchObject({ facingMode: 'environment' })
  expect(stop).not.toHaveBeenCalled()
  unmount()
  expect(stop).toHaveBeenCalledOnce()
})

test('if the user closes the scanner while the browser asks for permission, the camera is switched off again', async () => {
  let allow = (_: unknown) => {}
  getUserMedia.mockReturnValue(new Promise(resolve => (allow = resolve)))
  const { unmount } = await open(['6901'], ['6901'])
  unmount()
  allow({ getTracks: () => [{ stop }] })
  await vi.advanceTimersByTimeAsync(1000)
  expect([stop.mock.calls.length, success.mock.calls]).toEqual([1, []])
})

test('the user learns whether the camera or the connection is the problem', async () => {
  getUserMedia.mockRejectedValueOnce(new Error('denied'))
  expect((await open()).getText()).toContain('无法使用相机')
  detect.mockRejectedValueOnce(new Error('offline'))
  expect((await open()).getText()).toContain(NOT_LOADED)
})

test('the code is returned, and without one, a message says why', async () => {
  const scan = vi.spyOn(scanner, 'scan')
  scan.mockResolvedValueOnce('6901').mockResolvedValueOnce('').mockRejectedValueOnce(new NotAvailableError('没有相机'))
  overlay.toast = ''
  expect([await scanCode(), overlay.toast]).toEqual(['6901', ''])
  expect([await scanCode('未扫描'), overlay.toast]).toEqual(['', '未扫描'])
  expect([await scanCode(), overlay.toast]).toEqual(['', '没有相机'])
  scan.mockRestore()

  vi.useRealTimers()
  const scanned = scanCode()
  await vi.waitFor(() => expect(dialogs).toHaveLength(1))
  dialogs[0]!.close('6902')
  expect(await scanned).toBe('6902')
})
