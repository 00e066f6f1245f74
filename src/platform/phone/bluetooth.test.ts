import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { standInPhone } from '@/testing/phone'

// its own plugin can't be registered again for each test
vi.mock('./runtime', () => ({ phoneRuntime: {} }))

/**
 * As an iPhone's: it answers nothing before it has begun, and links only devices that it was asked for, or has found, since;
 * begun once more, none of them any more. A device that its search comes across meanwhile isn't linked, either.
 */
const seen = new Set<string>()
const lost = new Set<string>()
let hasBegun = false
let searches = false
const plugin = {
  initialize: vi.fn(() => {
    hasBegun = true
    for (const deviceId of seen) lost.add(deviceId)
  }),
  isEnabled: vi.fn(() => {
    if (!hasBegun) throw new Error('Bluetooth LE not initialized.')
    return { value: true }
  }),
  startEnabledNotifications: vi.fn(),
  isLocationEnabled: vi.fn(() => ({ value: true })),
  requestLEScan: vi.fn(() => {
    searches = !searches
    if (!searches) throw new Error('Already scanning. Stopping now.')
  }),
  stopLEScan: vi.fn(() => {
    searches = false
  }),
  getDevices: ({ deviceIds }: { deviceIds: string[] }) => {
    for (const deviceId of deviceIds) seen.add(deviceId)
    return { devices: [] }
  },
  connect: vi.fn(({ deviceId }: { deviceId: string }) => {
    if (!seen.has(deviceId)) throw new Error('Device not found.')
    if (lost.has(deviceId) || searches) throw new Error('Connection timeout')
  }),
  disconnect: vi.fn(),
  write: vi.fn(),
}
const phone = standInPhone({ BluetoothLe: plugin, App: {} })
const links = vi.fn()

/** The app as it begins, on a phone that has done nothing for it yet. */
async function start() {
  seen.clear()
  lost.clear()
  hasBegun = false
  searches = false
  phone.calls.length = 0
  vi.resetModules()
  const [{ usePhone }, { bluetooth, NoAnswer }, { NotHere }, { overlay }] = await Promise.all([
    import('.'),
    import('../bluetooth'),
    import('../not-here'),
    import('../overlay'),
  ])
  usePhone()
  bluetooth.onLinkChange(links)
  return { bluetooth, NoAnswer, NotHere, overlay }
}
let { bluetooth, NoAnswer, NotHere, overlay } = await start()
beforeEach(async () => {
  ;({ bluetooth, NoAnswer, NotHere, overlay } = await start())
})

const SERVICE = '49535343-fe7d-4ae5-8fa9-9fafd205e455'
const WRITER = '49535343-8841-43f4-a8d4-ecbe34729bb3'
const print = (...bytes: number[]) => bluetooth.write('P1', SERVICE, WRITER, new Uint8Array([0, ...bytes]).subarray(1))

test('the right to use Bluetooth is asked for when first needed, and again after a refusal', async () => {
  expect(await bluetooth.connectedDevices()).toEqual([])
  expect(phone.calls).toEqual([])
  plugin.initialize.mockRejectedValueOnce(new Error('Permission denied.'))
  await expect(bluetooth.open()).rejects.toBeInstanceOf(NotHere)
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  expect(await bluetooth.open()).toBe(false)
  expect(await bluetooth.open()).toBe(true)
  expect(plugin.initialize).toHaveBeenCalledTimes(2)
})

test('a search that finds nothing says when the phone’s location is off', async () => {
  vi.useFakeTimers()
  const found = vi.fn()
  plugin.isLocationEnabled.mockReturnValue({ value: false })
  await bluetooth.discover([], found)
  phone.report('BluetoothLe.onScanResult', { device: { deviceId: 'P1' }, localName: 'Label' })
  expect(found).toHaveBeenCalledExactlyOnceWith({ deviceId: 'P1', name: 'Label' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(overlay.toast).toBe('')

  await bluetooth.stopDiscovery()
  await bluetooth.discover([], found)
  await vi.advanceTimersByTimeAsync(6000)
  expect(overlay.toast).toContain('定位')
})

test('a printer is linked while the search runs, which goes on until it is ended', async () => {
  await bluetooth.discover([], () => {})
  await bluetooth.connect('P3')
  await vi.waitFor(() => expect(searches).toBe(true))
  await bluetooth.stopDiscovery()
  await bluetooth.disconnect('P3')
  await bluetooth.connect('P3')
  expect(searches).toBe(false)

  // one that begins meanwhile isn't begun twice, which would end it
  plugin.connect.mockImplementationOnce(() => void bluetooth.discover([], () => {}))
  await bluetooth.connect('P3')
  await bluetooth.disconnect('P3')
  expect(searches).toBe(true)
  await bluetooth.stopDiscovery()
})

test('a link lost in the middle of a print: the write fails, the next one is not tried, and all are told', async () => {
  await bluetooth.connect('P1')
  await print(27, 255)
  expect(plugin.write).toHaveBeenCalledWith(expect.objectContaining({ value: '1bff' }))

  plugin.write.mockImplementationOnce(() => {
    phone.report('BluetoothLe.disconnected|P1')
    throw new Error('Write timeout.')
  })
  await expect(print(1)).rejects.toBeInstanceOf(NoAnswer)
  await expect(print(2)).rejects.toThrow('no link')
  expect(plugin.write).toHaveBeenCalledTimes(2)
  expect(links.mock.calls).toEqual([
    ['P1', true],
    ['P1', false],
  ])
})

test('links end with Bluetooth itself, and by the app’s own wish, once', async () => {
  await bluetooth.connect('P1')
  await bluetooth.connect('P2')
  await bluetooth.disconnect('P2')
  phone.report('BluetoothLe.disconnected|P2')
  expect(await bluetooth.connectedDevices()).toEqual(['P1'])
  phone.report('BluetoothLe.onEnabledChanged', { value: false })
  expect(await bluetooth.connectedDevices()).toEqual([])
  expect(links.mock.calls.filter(([, up]) => !up)).toEqual([
    ['P2', false],
    ['P1', false],
  ])

  // while it is off, nobody waits for a link
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  await expect(bluetooth.connect('P1')).rejects.toThrow('off')
  expect(plugin.connect).toHaveBeenCalledTimes(2)
})

test('the Android app knows where the plugin keeps the links that it has to forget', () => {
  const app = readFileSync('native/android/java/com/tolvane/assistant/MainActivity.java', 'utf8')
  const plugin =
    'node_modules/@capacitor-community/bluetooth-le/android/src/main/java/com/capacitorjs/community/plugins'
  const [, field] = /getDeclaredField\("(\w+)"\)/.exec(app) ?? []
  expect(readFileSync(`${plugin}/bluetoothle/BluetoothLe.kt`, 'utf8')).toContain(`var ${field} = HashMap<`)
})

test('a page that iOS starts anew beneath the running app links the printers of the one before, and searches', async () => {
  await bluetooth.connect('P1')
  await bluetooth.discover([], () => {})
  vi.resetModules()
  const { phoneBluetooth } = await import('./bluetooth')
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  await phoneBluetooth.connect?.('P1')
  expect(phone.calls.slice(-2).map(([operation]) => operation)).toEqual([
    'BluetoothLe.disconnect',
    'BluetoothLe.connect',
  ])
  expect(await phoneBluetooth.discover?.([], () => {})).toBe(true)
})
