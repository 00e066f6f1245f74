import { openStore } from './database'

/** The number of texts that are written at once. Writing a long document in one go would block the app. */
const BATCH_SIZE = 250

/** A condition for changing the store: `key` must still hold one of these texts. `undefined` means that the key has no text. */
export type StoreCondition = readonly [key: string, texts: readonly (string | undefined)[]]

/** Stored texts by key, for data that is too large for the phone's key-value storage. */
export interface KeptTexts {
  /**
   * Writes and removes texts in one transaction. Objects are turned into JSON just before they are written. Returns false and changes
   * nothing if the condition `still` isn't met. Rejects if the store is full or not available.
   */
  write(
    put: readonly (readonly [key: string, text: string | object])[],
    removed?: readonly string[],
    still?: StoreCondition,
  ): Promise<boolean>
  /** Returns all texts whose keys start with one of the prefixes, read in one transaction. */
  read(...prefixes: readonly string[]): Promise<Map<string, string>>
  /** Removes all texts whose keys start with `prefix` or `other` in one transaction, but only if the condition `still` is met. */
  remove(prefix: string, other: string, still?: StoreCondition): Promise<void>
}

/** The key of a random id for the store. If the browser deletes the store, the new one gets another id. */
export const STORE_ID_KEY = ' made'

const transact = openStore('work', 'records', store => store.put(String(Math.random()), STORE_ID_KEY))

/**
 * Asks the browser not to delete the app's data when the disk is full. Chrome decides this without asking the user, and agrees only if they
 * use the app often, so new users need another request with their next draft. Older browsers don't have this function.
 */
export async function requestPersistentStorage(): Promise<void> {
  await navigator.storage?.persist?.()
}

const getKeyRange = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/** Changes the store if the condition `still` is met. Checks it in the same transaction, so that no other window can interfere. */
async function change(make: (store: IDBObjectStore) => void, still?: StoreCondition): Promise<boolean> {
  let holds = true
  await transact('readwrite', store => {
    if (!still) return make(store)
    const [key, texts] = still
    const there = store.get(key)
    there.onsuccess = () => {
      holds = texts.includes(there.result)
      if (holds) make(store)
    }
  })
  return holds
}

export const keptTexts: KeptTexts = {
  write: (put, removed = [], still) =>
    change(store => {
      for (const key of removed) store.delete(key)
      const write = (first: number) => {
        const asked = put
          .slice(first, first + BATCH_SIZE)
          .map(([key, text]) => store.put(typeof text === 'string' ? text : JSON.stringify(text), key))
        if (first + BATCH_SIZE < put.length) asked[BATCH_SIZE - 1]!.onsuccess = () => write(first + BATCH_SIZE)
      }
      write(0)
    }, still),

  async read(...prefixes) {
    const ask = (store: IDBObjectStore) =>
      prefixes.map(getKeyRange).map(range => [store.getAllKeys(range), store.getAll(range)] as const)
    const found = await transact('readonly', ask)
    return new Map(found.flatMap(([keys, texts]) => keys.result.map((key, at) => [String(key), texts.result[at]!])))
  },

  remove: async (prefix, other, still) =>
    void (await change(store => {
      for (const range of [prefix, other].map(getKeyRange)) store.delete(range)
    }, still)),
}
