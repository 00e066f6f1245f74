import { expect, test, vi } from 'vitest'
import { credentials } from './credentials'
import { keptTexts } from './kept-texts'

type Entries = Map<IDBValidKey, unknown>
interface KeyRange {
  lower: string
  upper: string
}
const databases = new Map<string, Entries>()
let isDiskFull = false

/** A transaction that runs its requests one after the other, and completes when none is left. */
function createTransaction(entries: Entries) {
  const error = new Error('QuotaExceededError')
  const transaction = { objectStore: () => store, oncomplete() {}, onabort() {}, error }
  const finish = () => (isDiskFull ? transaction.onabort() : transaction.oncomplete())
  let openRequests = 0
  const send = <T>(run: () => T) => {
    const request = { result: undefined as T | undefined, onsuccess() {} }
    openRequests++
    setImmediate(() => {
      request.result = run()
      request.onsuccess()
      if (--openRequests === 0) setImmediate(finish)
    })
    return request
  }
  const find = (range: IDBValidKey | KeyRange) =>
    [...entries].filter(([key]) =>
      typeof range === 'string' ? key === range : key >= (range as KeyRange).lower && key <= (range as KeyRange).upper,
    )
  const store = {
    put: (value: unknown, key: string) => send(() => void entries.set(key, value)),
    add: (value: unknown, key: string) => send(() => void entries.set(key, value)),
    get: (key: string) => send(() => entries.get(key)),
    getAll: (range: KeyRange) => send(() => find(range).map(([, value]) => value)),
    getAllKeys: (range: KeyRange) => send(() => find(range).map(([key]) => key)),
    delete: (range: string | KeyRange) => send(() => find(range).map(([key]) => entries.delete(key))),
  }
  return transaction
}

vi.stubGlobal('IDBKeyRange', { bound: (lower: string, upper: string) => ({ lower, upper }) })
vi.stubGlobal('indexedDB', {
  open(name: string) {
    const entries: Entries = new Map()
    databases.set(name, entries)
    const createObjectStore = () => createTransaction(entries).objectStore()
    const result = { createObjectStore, transaction: () => createTransaction(entries) }
    const opening = { result, onupgradeneeded() {}, onsuccess() {} }
    queueMicrotask(() => {
      opening.onupgradeneeded()
      opening.onsuccess()
    })
    return opening
  },
})

test('texts are written and removed together, but only if the stored text is still the expected one', async () => {
  const lines = Array.from({ length: 601 }, (_, index) => ({ key: `a/${index}`, value: { index } }))
  expect(await keptTexts.write([{ key: 'a', value: 'draft' }, ...lines, { key: 'b', value: 'B' }])).toBe(true)
  const texts = await keptTexts.read('a/', 'b')
  expect([texts.size, texts.get('a/0'), texts.get('a/600'), texts.get('b')]).toEqual([
    602,
    '{"index":0}',
    '{"index":600}',
    'B',
  ])

  const change = (...expectedTexts: (string | undefined)[]) =>
    keptTexts.write([{ key: 'a', value: 'new' }], ['b'], { key: 'a', expectedTexts })
  expect([await change('other', undefined), [...(await keptTexts.read('b')).keys()]]).toEqual([false, ['b']])
  expect([await change('other', 'draft'), [...(await keptTexts.read('b')).keys()]]).toEqual([true, []])

  await keptTexts.remove('a/1', 'a/2', { key: 'a', expectedTexts: ['draft'] })
  expect((await keptTexts.read('a/')).size).toBe(601)
  // removes all keys that begin with a/1 or a/2, such as a/15
  await keptTexts.remove('a/1', 'a/2', { key: 'a', expectedTexts: ['new'] })
  expect((await keptTexts.read('a/')).size).toBe(601 - 222)

  isDiskFull = true
  await expect(keptTexts.write([{ key: 'c', value: 'C' }])).rejects.toThrow('QuotaExceededError')
  isDiskFull = false
})

test('a password is stored encrypted, and a removed one does not come back', async () => {
  await credentials.set('lin', 'geheim')
  await credentials.set('chen', 'secret')
  expect([await credentials.get('lin'), await credentials.get('chen'), await credentials.get('wu')]).toEqual([
    'geheim',
    'secret',
    undefined,
  ])
  const { iv, sealed } = databases.get('credentials')!.get('lin') as { iv: Uint8Array; sealed: ArrayBuffer }
  expect([iv.length, new TextDecoder().decode(sealed)]).toEqual([12, expect.not.stringContaining('geheim')])
  await Promise.all([credentials.set('lin', 'new'), credentials.remove('lin')])
  expect(await credentials.get('lin')).toBeUndefined()
})
