import { afterEach, expect, test, vi } from 'vitest'
import { keptTexts } from './kept-texts'
import { parseJson, storage } from './storage'

afterEach(() => void vi.unstubAllGlobals())

test('if the storage is full, new values are kept until the app is closed, and invalid JSON counts as missing', () => {
  const kept = new Map([['old', '{"a":']])
  let full = true
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    removeItem: (key: string) => kept.delete(key),
    setItem(key: string, value: string) {
      if (full) throw new Error('QuotaExceededError')
      kept.set(key, value)
    },
  })
  storage.set('token', 'T1')
  expect([storage.get('token'), kept.has('token')]).toEqual(['T1', false])
  kept.set('account', 'lin')
  expect([storage.set('account', ''), storage.get('account')]).toEqual([false, ''])
  full = false
  storage.set('token', 'T2')
  expect([storage.get('token'), kept.get('token')]).toEqual(['T2', 'T2'])
  // another window has signed in since
  kept.set('token', 'T3')
  expect(storage.get('token')).toBe('T3')
  storage.remove('token')
  expect(storage.get('token')).toBe('')
  expect(storage.getJson('old')).toBeUndefined()
})

test('if the browser blocks the storage, values are kept until the app is closed', () => {
  vi.stubGlobal('localStorage', undefined)
  expect([storage.set('token', 'T4'), storage.get('token'), storage.get('other')]).toEqual([false, 'T4', ''])
  storage.remove('token')
  expect(storage.get('token')).toBe('')
})

test('null counts as missing at any depth of a response', () => {
  const text = '{"rows":[{"no":null,"unit":{"name":null,"ratio":0}},null,2],"note":""}'
  const rows = [{ no: undefined, unit: { name: undefined, ratio: 0 } }, null, 2]
  expect(parseJson(text)).toStrictEqual({ rows, note: '' })
  expect(['null', '', undefined, '{'].map(text => parseJson(text))).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ])
})

test('an operation fails if the database never opens, and the next one tries to open it again', async () => {
  vi.useFakeTimers()
  const open = vi.fn(() => ({}))
  vi.stubGlobal('indexedDB', { open })
  for (const times of [1, 2]) {
    const refused = expect(keptTexts.write([{ key: 'key', value: 'text' }])).rejects.toThrow()
    await vi.runAllTimersAsync()
    await refused
    expect(open).toHaveBeenCalledTimes(times)
  }
})

test('if the page can’t open the database any more, an iframe opens it, and is removed when the connection ends', async () => {
  const soon = (asked: Record<string, unknown>, event: string) => {
    queueMicrotask(() => (asked[event] as () => void)())
    return asked
  }
  const put = vi.fn()
  const connection = { transaction: () => soon({ objectStore: () => ({ put }) }, 'oncomplete'), onclose() {} }
  const contentWindow = { indexedDB: { open: () => soon({ result: connection }, 'onsuccess') } }
  const frames = new Set<object>()
  const createElement = () => {
    const frame = { contentWindow, remove: () => frames.delete(frame) }
    frames.add(frame)
    return frame
  }
  vi.stubGlobal('indexedDB', { open: () => soon({ error: new Error('Connection lost') }, 'onerror') })
  vi.stubGlobal('document', { createElement, body: { append() {} } })
  for (const times of [1, 2]) {
    await keptTexts.write([{ key: 'key', value: 'text' }])
    expect([put.mock.calls.length, frames.size]).toEqual([times, 1])
    connection.onclose()
    expect(frames.size).toBe(0)
  }
})
