import { beforeEach, expect, test, vi } from 'vitest'
import { bluetooth } from '@/platform/bluetooth'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'

const connected = vi.spyOn(bluetooth, 'getConnectedDeviceIds')
const onLinkChange = vi.spyOn(bluetooth, 'onConnectionChange')

const { getChosenPrinter, updatePrinterConnection, printerConnection, ensurePrinterConnected, setChosenPrinter } =
  await import('./printer-link')
const report = onLinkChange.mock.lastCall![0]
const link = () => [printerConnection.blueState, storage.get('blueState'), getChosenPrinter()?.deviceId]

beforeEach(() => setChosenPrinter({ deviceId: 'P1', name: 'Label' }))

test('when the printer disconnects, it is no longer the chosen one; other devices don’t matter', () => {
  report('scale', false)
  expect(link()).toEqual(['1', '1', 'P1'])
  report('P1', false)
  expect(link()).toEqual(['0', '0', undefined])
  report('P1', true)
  expect(link()).toEqual(['0', '0', undefined])
})

test('the phone’s list of connected devices decides, not the stored state', async () => {
  connected.mockResolvedValue(['scale', 'P1'])
  await updatePrinterConnection()
  expect(link()).toEqual(['1', '1', 'P1'])
  connected.mockRejectedValue(new Error('Bluetooth is off'))
  await updatePrinterConnection()
  expect(link()).toEqual(['0', '0', undefined])
})

test('a disconnected printer is connected again, and has time to get ready before it prints', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  setChosenPrinter({ deviceId: 'P1', name: 'Label', characteristicId: 'c' })
  connected.mockResolvedValue([])
  const connect = vi.spyOn(bluetooth, 'connect').mockResolvedValue()
  let ready = ''
  const required = ensurePrinterConnected().then(printer => {
    ready = printer?.deviceId ?? 'none'
  })
  await vi.advanceTimersByTimeAsync(1400)
  expect([connect.mock.lastCall, ready]).toEqual([['P1'], ''])
  await vi.advanceTimersByTimeAsync(200)
  await required
  expect([ready, link()]).toEqual(['P1', ['1', '1', 'P1']])
})

test('if the last printer can’t be reached, the user is told to connect one', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  connected.mockResolvedValue([])
  const connect = vi.spyOn(bluetooth, 'connect').mockRejectedValue(new Error('out of reach'))
  const { failedPrints } = printerConnection
  setChosenPrinter({ deviceId: 'P1', name: 'Label', characteristicId: 'c' })
  expect([await ensurePrinterConnected(), link()]).toEqual([undefined, ['0', '0', undefined]])
  // the app tries again the next time
  await ensurePrinterConnected()
  expect([connect.mock.calls.length, overlay.toast]).toEqual([2, '请连接蓝牙打印机后打印'])
  expect(printerConnection.failedPrints).toBe(failedPrints + 2)
})
