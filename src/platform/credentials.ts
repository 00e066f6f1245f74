import { openStore } from './database'

/** A protected storage for passwords and other secrets. */
export interface Credentials {
  /** Returns the secret that is stored as `entry`. Returns undefined if there is none or the storage can't be used. */
  get(entry: string): Promise<string | undefined>
  /** Stores a secret. If there is no protected storage, the secret isn't stored at all. */
  set(entry: string, secret: string): Promise<unknown>
  remove(entry: string): Promise<unknown>
}

/** The browser's version encrypts the secrets with a key that can't be exported. Browsers only allow this on pages with https. */
export const credentials: Credentials = {
  get: entry =>
    runInOrder(async () => {
      const stored = await request<Sealed | undefined>('readonly', store => store.get(entry))
      if (!stored) return undefined
      const { iv, sealed } = stored
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await key(), sealed))
    }),

  set: (entry, secret) =>
    runInOrder(async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await key(), new TextEncoder().encode(secret))
      await request('readwrite', store => store.put({ iv, sealed } satisfies Sealed, entry))
    }),

  remove: entry => runInOrder(() => request('readwrite', store => store.delete(entry))),
}

let lastOperation: Promise<unknown> = Promise.resolve()

/** Runs an operation after all earlier ones, so that a removed secret stays removed. Returns undefined if the operation fails. */
export function runInOrder<T>(operation: () => Promise<T>): Promise<T | undefined> {
  const done = lastOperation.then(operation).catch(() => undefined)
  lastOperation = done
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
  // this fails if another window has stored a key first: then use that key
  await request('readwrite', store => store.add(made, KEY)).catch(() => {})
  return (await read()) ?? made
}

const transact = openStore('credentials', 'secrets')

const request = async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> =>
  (await transact(mode, ask)).result
