// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { simulatePhone } from '@/testing/phone'
import { bluetooth } from '../bluetooth'
import type { Runtime } from '../runtime'

let file = ''
const refused = vi.fn()
const phone = simulatePhone({
  App: { getInfo: () => ({ version: '6.0.5' }), exitApp: () => {} },
  Filesystem: {
    writeFile: ({ data }: { data: string }) => (file = atob(data)),
    appendFile: ({ data }: { data: string }) => (file += atob(data)),
    getUri: ({ path }: { path: string }) => ({ uri: `file:///cache/${path}` }),
  },
  PackageInstaller: { install: refused },
})
const runtime = (await import('./runtime')).phoneRuntime as Runtime

const parts = [900_000, 200_000, 5].map((size, at) => new Uint8Array(size).fill(65 + at))
const serve = (sent: Uint8Array[], length = 1_100_005, status = 200) =>
  vi.stubGlobal('fetch', async () => {
    const body = new ReadableStream({
      pull(stream) {
        const next = sent.shift()
        if (next) stream.enqueue(next)
        else stream.close()
      },
    })
    return new Response(body, { status, headers: { 'content-length': String(length) } })
  })

beforeEach(() => {
  file = ''
})

test('an update is downloaded completely, reports its progress, and is passed to the installer', async () => {
  file = 'an earlier update'
  serve([...parts])
  const progress = vi.fn()
  const place = await runtime.downloadPackage('https://x.example/a.apk', progress)
  expect([file.length, file.at(0), file.at(-1)]).toEqual([1_100_005, 'A', 'C'])
  expect(progress.mock.calls.map(([loaded]) => loaded)).toEqual([900_000, 1_100_000, 1_100_005])
  await runtime.installPackage(place)
  expect(phone.calls.at(-1)).toEqual(['PackageInstaller.install', { file: 'file:///cache/update.apk' }])
})

test.each<[string, () => void]>([
  ['cut short', () => serve(parts.slice(0, 2))],
  ['empty', () => serve([], 0)],
  ['missing', () => serve([...parts], 1_100_005, 404)],
])('a download that is %s fails', async (_, answer) => {
  answer()
  await expect(runtime.downloadPackage('https://x.example/a.apk', () => {})).rejects.toThrow()
})

test('a stalled download is cancelled', async () => {
  vi.useFakeTimers()
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) =>
      new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
  )
  const download = expect(runtime.downloadPackage('https://x.example/a.apk', () => {})).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(60_000)
  await download
})

test('installing fails if the package isn’t an update of this app', async () => {
  refused.mockRejectedValueOnce(new Error('no update of this app'))
  await expect(runtime.installPackage('file:///cache/update.apk')).rejects.toThrow('no update')
})

test('leaving the app first disconnects the printers, but waits no longer than a second for them', async () => {
  vi.useFakeTimers()
  const left = () => phone.calls.at(-1)?.[0] === 'App.exitApp'
  vi.spyOn(bluetooth, 'getConnectedDeviceIds').mockResolvedValue(['P1', 'P2'])
  const disconnect = vi.spyOn(bluetooth, 'disconnect').mockRejectedValueOnce(new Error('Disconnection timeout.'))
  disconnect.mockReturnValueOnce(new Promise(() => {}))
  runtime.quit()
  await vi.advanceTimersByTimeAsync(900)
  expect([disconnect.mock.calls, left()]).toEqual([[['P1'], ['P2']], false])
  await vi.advanceTimersByTimeAsync(100)
  expect(left()).toBe(true)
})
