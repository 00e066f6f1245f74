import { openStore } from './database'

/** The protected store of passwords. */
export interface Credentials {
  /** The secret of an entry; nothing when there is none or the store can't be used. */
  get(entry: string): Promise<string | undefined>
  /** Keeps a secret. Where there is no protected store it is not kept at all. */
  set(entry: string, secret: string): Promise<unknown>
  remove(entry: string): Promise<unknown>
}

/** A browser keeps secrets encrypted, with a key that it never hands out. Both need a secure address (https). */
export const credentials: Credentials = {
  get: entry =>
    inTurn(async () => {
      const stored = await request<Sealed | undefined>('readonly', store => store.get(entry))
      if (!stored) return undefined
      const { iv, sealed } = stored
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await key(), sealed))
    }),

  set: (entry, secret) =>
    inTurn(async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await key(), new TextEncoder().encode(secret))
      await request('readwrite', store => store.put({ iv, sealed } satisfies Sealed, entry))
    }),

  remove: entry => inTurn(() => request('readwrite', store => store.delete(entry))),
}

let last: Promise<unknown> = Promise.resolve()

/** One after another, so that what is removed last stays removed. A store that can't be used answers nothing. */
export function inTurn<T>(work: () => Promise<T>): Promise<T | undefined> {
  const done = last.then(work).catch(() => undefined)
  last = done
  return done
}

interface Sealed {
  iv: Uint8Array<ArrayBuffer>
  sealed: ArrayBuffer
}

const KEY = ' key'

async function key(): Promise<CryptoKey> {
  const read = () => request<CryptoKey | undefined>('readonly', store => store.get(KEY))
  const stored = await read()
  if (stored) return stored
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  // another window may have been first
  await request('readwrite', store => store.add(made, KEY)).catch(() => {})
  return (await read()) ?? made
}

const transact = openStore('credentials', 'secrets')

const request = async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> =>
  (await transact(mode, ask)).result
