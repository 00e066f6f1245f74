// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { bluetooth } from './bluetooth'
import { NotAvailableError } from './not-available'
import { pictures } from './pictures'
import { runtime } from './runtime'
import { shrinkPicture } from './shrink-picture'

test('in browsers, the user chooses the printer, and each write waits until the printer confirms it', async () => {
  await expect(bluetooth.prepareBluetooth()).rejects.toBeInstanceOf(NotAvailableError)

  const writer = { uuid: 'w', properties: { write: true, notify: false }, writeValueWithResponse: vi.fn() }
  const service = { uuid: 's', getCharacteristics: async () => [writer], getCharacteristic: async () => writer }
  let isInRange = false
  const gatt = {
    connected: false,
    async connect() {
      if (!isInRange) throw new Error('out of range')
      gatt.connected = true
    },
    disconnect() {
      gatt.connected = false
      printer.dispatchEvent(new Event('gattserverdisconnected'))
    },
    getPrimaryServices: async () => [service],
    getPrimaryService: async () => service,
  }
  const printer = Object.assign(new EventTarget(), { id: 'P1', name: 'Label', gatt })
  const requestDevice = vi.fn(async () => printer)
  Object.assign(navigator, { bluetooth: { getAvailability: async () => true, requestDevice } })
  const changes: unknown[] = []
  bluetooth.onConnectionChange((...change) => changes.push(change))

  // the user chooses the same printer again after the first attempt to connect has failed
  for (const _ of [1, 2]) {
    const found = vi.fn()
    expect(await bluetooth.startDiscovery(['s'], found)).toBe(false)
    expect(found).toHaveBeenCalledExactlyOnceWith({ deviceId: 'P1', name: 'Label' })
  }
  expect(requestDevice).toHaveBeenCalledWith({ acceptAllDevices: true, optionalServices: ['s'] })
  await expect(bluetooth.connect('P1')).rejects.toThrow('out of range')
  expect([await bluetooth.getConnectedDeviceIds(), changes]).toEqual([[], []])
  isInRange = true
  await bluetooth.connect('P1')
  expect(await bluetooth.getConnectedDeviceIds()).toEqual(['P1'])
  expect(await bluetooth.getServices('P1')).toEqual([
    { uuid: 's', characteristics: [{ uuid: 'w', write: true, notify: false }] },
  ])

  const bytes = new Uint8Array([1])
  const print = () => bluetooth.write('P1', 's', 'w', bytes)
  writer.writeValueWithResponse.mockRejectedValue(new Error('out of range'))
  await expect(print()).rejects.toThrow('out of range')
  const writeValue = vi.fn().mockRejectedValueOnce(new Error('out of range'))
  Object.assign(writer, { writeValueWithResponse: undefined, writeValue })
  await expect(print()).rejects.toThrow('out of range')
  await print()
  expect(writeValue).toHaveBeenLastCalledWith(bytes)

  await bluetooth.disconnect('P1')
  expect(changes).toEqual([
    ['P1', true],
    ['P1', false],
  ])
})

const anyPicture = { type: 'file', accept: 'image/*', multiple: false }

test.each([
  { name: 'takeOrChoosePicture', dialog: anyPicture, chosen: ['a'], result: 'a' },
  { name: 'takePhoto', dialog: { ...anyPicture, capture: 'environment' }, chosen: ['a'], result: 'a' },
  { name: 'choosePictures', dialog: { ...anyPicture, multiple: true }, chosen: ['a', 'b'], result: ['a', 'b'] },
] as const)('in browsers, $name opens a file dialog, which the user can cancel', async example => {
  const choose = () => pictures[example.name](9)
  let files: readonly string[] | undefined = example.chosen
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    const { type, accept, multiple, capture } = this as HTMLInputElement & { capture?: string }
    expect({ type, accept, multiple, capture }).toEqual(example.dialog)
    if (files) Object.defineProperty(this, 'files', { value: files })
    this.dispatchEvent(new Event(files ? 'change' : 'cancel'))
  })
  expect(await choose()).toEqual(example.result)
  const nothing = Array.isArray(example.result) ? [] : undefined
  for (files of [undefined, []]) expect(await choose()).toEqual(nothing)
})

test('in browsers, a picture is downloaded under its name, but not an error page', async () => {
  const links: unknown[] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    links.push([this.href.slice(0, 5), this.download])
  })
  const type = { 'content-type': 'image/png' }
  const answer = vi.fn(async () => new Response('png', { headers: type }))
  vi.stubGlobal('fetch', answer)
  await pictures.savePicture('https://x.example/code', '授权码')
  expect(links).toEqual([['blob:', '授权码']])
  for (const reply of [new Response('png', { status: 404, headers: type }), new Response('<html>')]) {
    answer.mockResolvedValueOnce(reply)
    await expect(pictures.savePicture('https://x.example/code', '授权码')).rejects.toThrow('no picture')
  }
})

test('in browsers, the screen stays on until the app allows it to turn off, also after the page was hidden', async () => {
  const release = vi.fn(async () => {})
  const request = vi.fn(async () => ({ release }))
  Object.assign(navigator, { wakeLock: { request } })
  const shown = vi.fn()
  runtime.onShow(shown)
  const show = (isShown: boolean) => {
    Object.defineProperty(document, 'hidden', { value: !isShown, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  runtime.keepAwake(true)
  show(false)
  expect([request.mock.calls.length, shown.mock.calls.length]).toEqual([1, 0])
  show(true)
  expect([request.mock.calls.length, shown.mock.calls.length]).toEqual([2, 1])
  runtime.keepAwake(false)
  await vi.waitFor(() => expect(release).toHaveBeenCalledOnce())
  show(true)
  expect(request).toHaveBeenCalledTimes(2)
})

test('a phone number is dialled without the spaces and dashes that people write in it', () => {
  const assign = vi.spyOn(location, 'assign').mockReturnValue()
  runtime.dialNumber('+86 138-0013 8000')
  expect(assign).toHaveBeenCalledWith('tel:+8613800138000')
})

test('a large picture is scaled down until its file is small enough, and any other file stays as it is', async () => {
  const revoked = vi.spyOn(URL, 'revokeObjectURL')
  const decode = vi.fn(async () => {})
  const loadImage = (naturalWidth: number, naturalHeight: number) => {
    const ImageClass = class {
      naturalWidth = naturalWidth
      naturalHeight = naturalHeight
      decode = decode
    }
    vi.stubGlobal('Image', ImageClass)
  }
  const sizes: [width: number, height: number][] = []
  const context = { fillRect: vi.fn(), drawImage: vi.fn() }
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(context as never)
  // one byte for 1000 pixels
  vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (this: HTMLCanvasElement, done, type) {
    sizes.push([this.width, this.height])
    done(new Blob(['x'.repeat((this.width * this.height) / 1000)], { type }))
  })
  const photo = new File(['x'.repeat(5000)], 'note.png', { type: 'image/png' })
  expect(await shrinkPicture(photo, 5000)).toBe(photo)

  loadImage(8000, 2000)
  const { name, type, size } = await shrinkPicture(photo, 2000)
  expect([name, type, size, sizes]).toEqual([
    'note.jpg',
    'image/jpeg',
    1960,
    [
      [4400, 1100],
      [2800, 700],
    ],
  ])
  // a small picture with a large file keeps its size
  loadImage(100, 50)
  await shrinkPicture(photo, 2000)
  expect(sizes.at(-1)).toEqual([100, 50])
  expect(await shrinkPicture(photo, 1)).toBe(photo)
  decode.mockRejectedValueOnce(new Error('no picture'))
  expect(await shrinkPicture(photo, 2000)).toBe(photo)
  expect(revoked).toHaveBeenCalledTimes(4)
})
