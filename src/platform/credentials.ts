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
      const secret = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await getEncryptionKey(), sealed)
      return new TextDecoder().decode(secret)
    }),

  set: (entry, secret) =>
    runInOrder(async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const bytes = new TextEncoder().encode(secret)
      const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await getEncryptionKey(), bytes)
      const encryptedSecret: EncryptedSecret = { iv, sealed }
      await requestFromStore('readwrite', store => store.put(encryptedSecret, entry))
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

/** Returns the stored encryption key. Creates and stores one if there is none. */
async function getEncryptionKey(): Promise<CryptoKey> {
  const readKey = () => requestFromStore<CryptoKey | undefined>('readonly', store => store.get(ENCRYPTION_KEY_ENTRY))
  const storedKey = await readKey()
  if (storedKey) return storedKey

  const newKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  // this fails if another window has stored a key first: then use that key
  await requestFromStore('readwrite', store => store.add(newKey, ENCRYPTION_KEY_ENTRY)).catch(() => {})
  // there is still no stored key if it couldn't be stored, for example because the disk is full
  return (await readKey()) ?? newKey
}

const runTransaction = createTransactionRunner('credentials', 'secrets')

async function requestFromStore<T>(
  mode: IDBTransactionMode,
  sendRequest: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const request = await runTransaction(mode, sendRequest)
  return request.result
}
