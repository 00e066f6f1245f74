import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { simulatePhone } from '@/testing/phone'

// the app's own plugin can't be registered again for each test
vi.mock('./runtime', () => ({ phoneRuntime: {} }))

/**
 * Simulates the plugin on an iPhone. `isEnabled` fails before `initialize`. Only devices that were requested or found after `initialize`
 * can be connected, and another `initialize` loses them. Connecting also fails while a search is running.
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
const phone = simulatePhone({ BluetoothLe: plugin, App: {} })
const links = vi.fn()

/** Starts the app on a phone that hasn't used Bluetooth for it yet. */
async function start() {
  seen.clear()
  lost.clear()
  hasBegun = false
  searches = false
  phone.calls.length = 0
  vi.resetModules()
  const [
    { installNativeImplementations: usePhone },
    { bluetooth, ResponseTimeoutError },
    { NotAvailableError },
    { overlay },
  ] = await Promise.all([import('.'), import('../bluetooth'), import('../not-available'), import('../overlay')])
  usePhone()
  bluetooth.onConnectionChange(links)
  return { bluetooth, ResponseTimeoutError, NotAvailableError, overlay }
}
let { bluetooth, ResponseTimeoutError, NotAvailableError, overlay } = await start()
beforeEach(async () => {
  ;({ bluetooth, ResponseTimeoutError, NotAvailableError, overlay } = await start())
})

const SERVICE = '49535343-fe7d-4ae5-8fa9-9fafd205e455'
const WRITER = '49535343-8841-43f4-a8d4-ecbe34729bb3'
const print = (...bytes: number[]) => bluetooth.write('P1', SERVICE, WRITER, new Uint8Array([0, ...bytes]).subarray(1))

test('the Bluetooth permission is requested when it is first needed, and again after the user has denied it', async () => {
  expect(await bluetooth.getConnectedDeviceIds()).toEqual([])
  expect(phone.calls).toEqual([])
  plugin.initialize.mockRejectedValueOnce(new Error('Permission denied.'))
  await expect(bluetooth.prepareBluetooth()).rejects.toBeInstanceOf(NotAvailableError)
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  expect(await bluetooth.prepareBluetooth()).toBe(false)
  expect(await bluetooth.prepareBluetooth()).toBe(true)
  expect(plugin.initialize).toHaveBeenCalledTimes(2)
})

test('if a search finds nothing and location services are off, the user is told', async () => {
  vi.useFakeTimers()
  const found = vi.fn()
  plugin.isLocationEnabled.mockReturnValue({ value: false })
  await bluetooth.startDiscovery([], found)
  phone.sendEvent('BluetoothLe.onScanResult', { device: { deviceId: 'P1' }, localName: 'Label' })
  expect(found).toHaveBeenCalledExactlyOnceWith({ deviceId: 'P1', name: 'Label' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(overlay.toast).toBe('')

  await bluetooth.stopDiscovery()
  // nor if the user stops the search, or if the phone has no such setting
  await bluetooth.startDiscovery([], found)
  await bluetooth.stopDiscovery()
  await vi.advanceTimersByTimeAsync(6000)
  expect(overlay.toast).toBe('')
  await bluetooth.startDiscovery([], found)
  plugin.isLocationEnabled.mockRejectedValueOnce(new Error('Not available on iOS.'))
  await vi.advanceTimersByTimeAsync(6000)
  expect(overlay.toast).toBe('')

  await bluetooth.stopDiscovery()
  await bluetooth.startDiscovery([], found)
  await vi.advanceTimersByTimeAsync(6000)
  expect(overlay.toast).toContain('定位')
})

test('a printer can be connected during a search, which continues until it is stopped', async () => {
  await bluetooth.startDiscovery([], () => {})
  await bluetooth.connect('P3')
  await vi.waitFor(() => expect(searches).toBe(true))
  await bluetooth.stopDiscovery()
  await bluetooth.disconnect('P3')
  await bluetooth.connect('P3')
  expect(searches).toBe(false)

  // the printer is switched off, so the user looks for another one
  await bluetooth.startDiscovery([], () => {})
  plugin.connect.mockRejectedValueOnce(new Error('Connection timeout'))
  await expect(bluetooth.connect('P4')).rejects.toThrow('timeout')
  await vi.waitFor(() => expect(searches).toBe(true))
  // the user closes the list of printers while the app is connecting
  plugin.connect.mockImplementationOnce(() => void bluetooth.stopDiscovery())
  await bluetooth.connect('P4')
  expect(searches).toBe(false)
  await bluetooth.disconnect('P4')

  // a search that starts while connecting isn't started twice, which would stop it
  plugin.connect.mockImplementationOnce(() => void bluetooth.startDiscovery([], () => {}))
  await bluetooth.connect('P3')
  await bluetooth.disconnect('P3')
  expect(searches).toBe(true)
  await bluetooth.stopDiscovery()
})

test('if the connection is lost during a print, the write fails, no further write is tried, and listeners are told', async () => {
  await bluetooth.connect('P1')
  await print(27, 255)
  expect(plugin.write).toHaveBeenCalledWith(expect.objectContaining({ value: '1bff' }))

  plugin.write.mockImplementationOnce(() => {
    phone.sendEvent('BluetoothLe.disconnected|P1')
    throw new Error('Write timeout.')
  })
  await expect(print(1)).rejects.toBeInstanceOf(ResponseTimeoutError)
  await expect(print(2)).rejects.toThrow('no link')
  expect(plugin.write).toHaveBeenCalledTimes(2)
  expect(links.mock.calls).toEqual([
    ['P1', true],
    ['P1', false],
  ])
})

test('the end of a connection is reported once, after disconnecting as well as after Bluetooth was switched off', async () => {
  await bluetooth.connect('P1')
  await bluetooth.connect('P2')
  await bluetooth.disconnect('P2')
  phone.sendEvent('BluetoothLe.disconnected|P2')
  expect(await bluetooth.getConnectedDeviceIds()).toEqual(['P1'])
  phone.sendEvent('BluetoothLe.onEnabledChanged', { value: false })
  expect(await bluetooth.getConnectedDeviceIds()).toEqual([])
  expect(links.mock.calls.filter(([, up]) => !up)).toEqual([
    ['P2', false],
    ['P1', false],
  ])

  // while Bluetooth is off, connecting fails at once
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  await expect(bluetooth.connect('P1')).rejects.toThrow('off')
  expect(plugin.connect).toHaveBeenCalledTimes(2)
})

test('the plugin still has the field with its connections, which the Android app has to clear', () => {
  const app = readFileSync('native/android/java/com/tolvane/assistant/MainActivity.java', 'utf8')
  const plugin =
    'node_modules/@capacitor-community/bluetooth-le/android/src/main/java/com/capacitorjs/community/plugins'
  const [, field] = /getDeclaredField\("(\w+)"\)/.exec(app) ?? []
  expect(readFileSync(`${plugin}/bluetoothle/BluetoothLe.kt`, 'utf8')).toContain(`var ${field} = HashMap<`)
})

test('after iOS has reloaded the page, the app can still connect to the earlier printers and search for others', async () => {
  await bluetooth.connect('P1')
  await bluetooth.startDiscovery([], () => {})
  vi.resetModules()
  const { phoneBluetooth } = await import('./bluetooth')
  plugin.isEnabled.mockReturnValueOnce({ value: false })
  await phoneBluetooth.connect?.('P1')
  expect(phone.calls.slice(-2).map(([operation]) => operation)).toEqual([
    'BluetoothLe.disconnect',
    'BluetoothLe.connect',
  ])
  expect(await phoneBluetooth.startDiscovery?.([], () => {})).toBe(true)
})
