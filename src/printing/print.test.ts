import { beforeEach, expect, test, vi } from 'vitest'
import { bluetooth, ResponseTimeoutError } from '@/platform/bluetooth'
import { NotAvailableError } from '@/platform/not-available'
import { overlay } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { PrinterFinder } from './find-printer'
import { encodeForPrinter } from './gb18030'
import { print_FeedLine, removeUnprintableCharacters, setString, Uint8ArraysToUint8Array } from './print'
import { printAll, writeData } from './print-queue'
import { getChosenPrinter } from './printer-link'

const hex = (bytes: Uint8Array) => [...bytes].map(byte => byte.toString(16).toUpperCase().padStart(2, '0')).join(' ')

test.each([
  ['单号:', 'B5 A5 BA C5 3A'],
  ['¥12', 'A3 A4 31 32'],
  ['é€', 'A8 A6 A2 E3'],
  ['ḿ', 'A8 BC'],
  ['　', 'A1 A1'],
  ['ñ', '81 30 8A 39'],
  ['😀', '94 39 FC 36'],
])('%s is encoded as %s', (text, bytes) => {
  expect(hex(encodeForPrinter(text))).toBe(bytes)
  expect(new TextDecoder('gb18030').decode(encodeForPrinter(text))).toBe(text.replace('¥', '￥'))
})

test('each piece of receipt text contains all format settings', () => {
  const plain =
    '1B 61 00 1B 24 00 00 1D 21 00 1B 4D 00 1B 45 00 1B 2D 00 1C 2D 00 1B 7B 00 1D 42 00 1B 56 00 1C 26 1B 39 00'
  expect(hex(setString('abc'))).toBe(`${plain} 61 62 63`)
  expect(hex(setString('', -2, 1, 1))).toContain('1B 61 01 1B 24 00 00 1D 21 11')
  // right-aligned
  expect(hex(setString('', -3))).toContain('1B 61 02 1B 24 00 00')
  expect(hex(setString('', 300, 1))).toContain('1B 61 00 1B 24 2C 01 1D 21 10')
  expect(hex(setString('', 0, 0, 0, 0, 8 + 256 + 1024 + 4096))).toContain(
    '45 01 1B 2D 02 1C 2D 02 1B 7B 00 1D 42 01 1B 56 01',
  )
  expect(hex(Uint8ArraysToUint8Array([print_FeedLine(), Uint8Array.of(1)]))).toBe('0D 0A 01')
  expect(removeUnprintableCharacters('面包"\r\nPRINT 9\u0007')).toBe('面包PRINT 9')
})

const printer = { deviceId: 'P1', name: 'Label', serviceIds: 's', characteristicId: 'c' }
const written: number[][] = []
const write = vi.spyOn(bluetooth, 'write')
const services = vi.spyOn(bluetooth, 'getServices')
const keepAwake = vi.fn()
Object.assign(runtime, { keepAwake })
const part = (length: number, byte: number) => new Uint8Array(length).fill(byte)

beforeEach(() => {
  vi.useFakeTimers()
  written.length = 0
  overlay.toast = ''
  storage.remove('blueDevice')
  services.mockResolvedValue([])
  write.mockImplementation(async (_, __, ___, bytes) => void written.push([...bytes]))
})
const pass = (pieces: number) => vi.advanceTimersByTimeAsync(100 * pieces)
const sizes = () => written.map(({ length }) => length)

test('jobs are sent one after the other in pieces of 20 bytes, and a failed piece is sent again', async () => {
  writeData(part(41, 1), printer)
  writeData(part(20, 2), printer)
  await pass(1)
  write.mockRejectedValueOnce(new Error('busy'))
  await pass(2)
  expect(sizes()).toEqual([20, 20])
  await pass(2)
  expect([sizes(), written.flat().join('')]).toEqual([[20, 20, 1, 20], '1'.repeat(41) + '2'.repeat(20)])
  expect([overlay.backgroundWork, overlay.toast]).toEqual([undefined, '打印完成'])
  // the phone is kept awake: if it locked itself, printing would stop in the middle of a label
  expect(keepAwake.mock.calls).toEqual([[true], [false]])
})

test('a piece without a response is not sent again, because it may have arrived', async () => {
  const disconnect = vi.spyOn(bluetooth, 'disconnect').mockRejectedValue(new Error('no link'))
  write.mockRejectedValueOnce(new ResponseTimeoutError())
  writeData(part(3, 1), { ...printer, deviceId: 'P3' })
  await pass(3)
  expect([write.mock.calls.length, overlay.toast]).toEqual([1, '打印中断，已完整打印0张，共1张'])
  // the response may still arrive, so the next job starts with a new connection
  expect(disconnect.mock.calls).toEqual([['P3']])
})

test('disconnects a former printer after its last label, and a device that is not a printer immediately', async () => {
  const disconnect = vi.spyOn(bluetooth, 'disconnect').mockResolvedValue()
  vi.spyOn(bluetooth, 'connect').mockResolvedValue()
  const finder = new PrinterFinder()
  // iPhones report UUIDs in capital letters
  const choose = async (deviceId: string, ...characteristics: { uuid: string; write: boolean; notify: boolean }[]) => {
    services.mockResolvedValueOnce([{ uuid: '49535343-FE7D', characteristics }])
    const chosen = finder.connect({ deviceId, name: deviceId })
    await vi.advanceTimersByTimeAsync(1500)
    await chosen
    return disconnect.mock.calls.flat()
  }
  const writes = { uuid: 'c', write: true, notify: false }
  const notifies = { uuid: 'n', write: false, notify: true }
  expect(await choose('A', writes, notifies)).toEqual([])
  void printAll([part(620, 1)], getChosenPrinter()!)
  expect(await choose('B', writes, notifies)).toEqual([])
  expect(await choose('scale', writes)).toEqual(['scale'])
  await pass(1)
  expect(disconnect.mock.calls.flat()).toEqual(['scale', 'A'])
  expect(await choose('A', writes, notifies)).toEqual(['scale', 'A', 'B'])
  expect(finder.knownPrinters.map(({ deviceId }) => deviceId)).toEqual(['A', 'B'])
  expect([finder.selectedId, getChosenPrinter()]).toEqual([
    'A',
    { deviceId: 'A', name: 'A', serviceIds: '49535343-FE7D', characteristicId: 'c', notifyCharacteristicId: 'n' },
  ])
})

test('an unreachable printer ends the job, and the next job first ends the incomplete command', async () => {
  const disconnect = vi.spyOn(bluetooth, 'disconnect').mockResolvedValue()
  void printAll([part(30, 1), part(30, 2)], printer)
  await pass(2)
  write.mockRejectedValue(new Error('no link'))
  await pass(11)
  expect([overlay.toast, overlay.backgroundWork, write.mock.calls.length]).toEqual([
    '打印中断，已完整打印1张，共2张',
    undefined,
    12,
  ])
  // the app may be connecting again
  expect(disconnect).not.toHaveBeenCalled()
  writeData(part(3, 8), printer)
  await pass(21)
  write.mockImplementation(async (_, __, ___, bytes) => void written.push([...bytes]))
  written.length = 0
  writeData(part(3, 9), printer)
  await pass(1)
  expect(written).toEqual([[13, 10]])
  await pass(2)
  expect(written).toEqual([
    [13, 10],
    [9, 9, 9],
  ])
})

test('further jobs for an unreachable printer are dropped, and the message still says how much was printed', async () => {
  const gone = { ...printer, deviceId: 'P2' }
  void printAll([part(20, 1), part(20, 2)], gone)
  const dropped = vi.fn()
  void printAll([part(3, 8)], gone).then(dropped)
  writeData(part(3, 9), printer)
  await pass(1)
  expect(overlay.backgroundWork?.text).toBe('正在打印 1/2，还有2个任务')
  for (let tries = 0; tries < 10; tries++) write.mockRejectedValueOnce(new Error('no link'))
  await pass(10)
  expect(overlay.toast).toBe('打印中断，已完整打印1张，共2张，另有1个任务未打印')
  expect(dropped).toHaveBeenCalledOnce()
  await pass(5)
  expect(written.map(([byte]) => byte)).toEqual([1, 9])
})

test('when the user stops a job, the current label is still completed', async () => {
  void printAll([part(25, 1), part(25, 2), part(25, 3)], printer)
  await pass(1)
  expect(overlay.backgroundWork?.text).toBe('正在打印 0/3')
  overlay.backgroundWork?.stop()
  await pass(9)
  expect([sizes(), overlay.toast]).toEqual([[20, 20, 10], '已停止打印，已打印2张'])
  services.mockRejectedValue(new Error('out of reach'))
  writeData(part(3, 9), printer)
  await pass(3)
  expect([written.length, overlay.toast]).toEqual([3, '请连接蓝牙打印机后打印'])
})

function prepareSearch() {
  const prepare = vi.spyOn(bluetooth, 'prepareBluetooth').mockResolvedValue(true)
  const discover = vi.spyOn(bluetooth, 'startDiscovery').mockReset()
  const stop = vi.spyOn(bluetooth, 'stopDiscovery').mockReset().mockResolvedValue()
  const finder = new PrinterFinder()
  const getState = () => [finder.isSwitchOn, finder.isSearching, finder.foundDevices.map(({ deviceId }) => deviceId)]
  return { prepare, discover, stop, finder, getState }
}

test('a search lists each device with a name once, until the user switches it off', async () => {
  const { discover, stop, finder, getState } = prepareSearch()
  // the phone's search continues in the background
  discover.mockImplementation(async (_, found) => {
    for (const [deviceId, name] of [
      ['A', 'Label'],
      ['B', ''],
      ['A', 'Label'],
      ['C', 'Scale'],
    ] as const)
      found({ deviceId, name })
    return true
  })
  await finder.searchPrinters()
  expect(getState()).toEqual([true, true, ['A', 'C']])
  await finder.stopSearch()
  expect(getState()).toEqual([false, false, ['A', 'C']])
  expect(stop).toHaveBeenCalledOnce()
})

test('in a browser, the search ends when the user has chosen a device or switches it off', async () => {
  const { discover, finder, getState } = prepareSearch()
  discover.mockImplementation(async (_, found) => {
    found({ deviceId: 'D', name: 'Label 2' })
    return false
  })
  await finder.searchPrinters()
  expect(getState()).toEqual([true, false, ['D']])
  discover.mockImplementation(async () => {
    await finder.stopSearch()
    return true
  })
  await finder.searchPrinters()
  expect(getState()).toEqual([false, false, []])
})

test('the page only searches by itself if a printer is connected', async () => {
  const { discover, finder } = prepareSearch()
  discover.mockResolvedValue(true)
  vi.spyOn(bluetooth, 'getConnectedDeviceIds').mockResolvedValue([])
  await finder.searchIfPrinterConnected()
  expect(discover).not.toHaveBeenCalled()
  storage.setJson('blueDevice', printer)
  vi.spyOn(bluetooth, 'getConnectedDeviceIds').mockResolvedValue([printer.deviceId])
  await finder.searchIfPrinterConnected()
  expect(discover).toHaveBeenCalledOnce()
})

test('if a search isn’t possible, the user sees why, unless they have cancelled it', async () => {
  const { prepare, discover, finder, getState } = prepareSearch()
  prepare.mockResolvedValueOnce(false)
  await finder.searchPrinters()
  expect([getState(), overlay.toast]).toEqual([[true, false, []], '蓝牙未打开'])
  discover.mockRejectedValueOnce(new NotAvailableError('此浏览器不支持蓝牙'))
  await finder.searchPrinters()
  expect([getState(), overlay.toast]).toEqual([[false, false, []], '此浏览器不支持蓝牙'])
  overlay.toast = ''
  discover.mockRejectedValueOnce(new Error('closed by the user'))
  await finder.searchPrinters()
  expect([getState(), overlay.toast]).toEqual([[false, false, []], ''])
})
