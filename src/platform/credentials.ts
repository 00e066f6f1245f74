import { createTransactionRunner } from './database'

/** Protected storage for passwords and other secrets. */
export interface Credentials {
  /** Returns the secret that is stored as `entry`, or undefined if there is none or the storage can't be used. */
  get(entry: string): Promise<string | undefined>
  /** Stores a secret. If there is no protected storage, the secret isn't stored at all. */
  set(entry: string, secret: string): Promise<unknown>
  remove(entry: string): Promise<unknown>
}

/** In browsers, the secrets are encrypted with a key that can't be exported. Browsers only allow this on pages with https. */
export const credentials: Credentials = {
  get: entry =>
    runInOrder(async () => {
      const stored = await requestFromStore<EncryptedSecret | undefined>('readonly', store => store.get(entry))
      if (!stored) return undefined
      const { iv, sealed } = stored
      return new TextDecoder().decode(
        await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await getEncryptionKey(), sealed),
      )
    }),

  set: (entry, secret) =>
    runInOrder(async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const sealed = await crypto.subtle.encrypt(
        { name: 'AES-GCM', iv },
        await getEncryptionKey(),
        new TextEncoder().encode(secret),
      )
      await requestFromStore('readwrite', store => store.put({ iv, sealed } satisfies EncryptedSecret, entry))
    }),

  remove: entry => runInOrder(() => requestFromStore('readwrite', store => store.delete(entry))),
}

let lastOperation: Promise<unknown> = Promise.resolve()

/**
 * Runs an operation after all earlier ones have finished, so that a slow write can't bring back a removed secret. Returns undefined if the
 * operation fails.
 */
export function runInOrder<T>(operation: () => Promise<T>): Promise<T | undefined> {
  const done = lastOperation.then(operation).catch(() => undefined)
  lastOperation = done
  return done
}

interface EncryptedSecret {
  iv: Uint8Array<ArrayBuffer>
  sealed: ArrayBuffer
}

const ENCRYPTION_KEY_ENTRY = ' key'

async function getEncryptionKey(): Promise<CryptoKey> {
  const read = () => requestFromStore<CryptoKey | undefined>('readonly', store => store.get(ENCRYPTION_KEY_ENTRY))
  const stored = await read()
  if (stored) return stored
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  // this fails if another window has stored a key first: then use that key
  await requestFromStore('readwrite', store => store.add(made, ENCRYPTION_KEY_ENTRY)).catch(() => {})
  return (await read()) ?? made
}

const runTransaction = createTransactionRunner('credentials', 'secrets')

const requestFromStore = async <T>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> => (await runTransaction(mode, ask)).result
