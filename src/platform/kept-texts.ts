import { createTransactionRunner } from './database'

/** The number of texts that are written at once. Writing a long document in one step would block the app. */
const CHUNK_SIZE = 250

/** A text to store. An object as `value` is converted to JSON just before it is written. */
export interface TextEntry {
  key: string
  value: string | object
}

/**
 * A condition for changing the store: the text under `key` must still be one of `expectedTexts`. There, `undefined` means a missing text.
 */
export interface StoreCondition {
  key: string
  expectedTexts: readonly (string | undefined)[]
}

/** Stores texts by key, such as drafts. They would be too large for the phone's key-value storage, see storage.ts. */
export interface KeptTexts {
  /**
   * Writes and removes texts in one transaction. The result is false if `condition` isn't met, and the store then stays unchanged. The
   * promise rejects if the store is full or not available.
   */
  write(entries: readonly TextEntry[], removedKeys?: readonly string[], condition?: StoreCondition): Promise<boolean>
  /** Returns all texts whose keys start with one of the prefixes, read in one transaction. */
  read(...keyPrefixes: readonly string[]): Promise<Map<string, string>>
  /** Removes all texts whose keys start with one of the two prefixes in one transaction, but only if `condition` is met. */
  remove(prefix: string, otherPrefix: string, condition?: StoreCondition): Promise<void>
}

/** The key under which the store's random id is saved. If the browser deletes the store, the new store gets another id. */
export const STORE_ID_KEY = ' made'

const runTransaction = createTransactionRunner('work', 'records', store =>
  store.put(String(Math.random()), STORE_ID_KEY),
)

/**
 * Asks the browser not to delete the app's data when the disk is full. Chrome decides this without asking the user, and refuses until they
 * use the app often. So call this again with each new draft. Older browsers don't have this function.
 */
export async function requestPersistentStorage(): Promise<void> {
  await navigator.storage?.persist?.()
}

const getKeyRange = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/**
 * Changes the store. With a `condition`, first checks whether the stored text is still one of the expected ones. If it isn't, changes
 * nothing and returns false. Both happen in one transaction, so that no other window can interfere.
 */
async function changeStore(applyChange: (store: IDBObjectStore) => void, condition?: StoreCondition): Promise<boolean> {
  let isConditionMet = true
  await runTransaction('readwrite', store => {
    if (!condition) {
      applyChange(store)
      return
    }
    const request = store.get(condition.key)
    request.onsuccess = () => {
      isConditionMet = condition.expectedTexts.includes(request.result)
      if (isConditionMet) applyChange(store)
    }
  })
  return isConditionMet
}

/** Writes the entries from `firstIndex` on. Waits after each chunk, because writing a long document in one step would block the app. */
function writeEntries(store: IDBObjectStore, entries: readonly TextEntry[], firstIndex = 0): void {
  const nextIndex = firstIndex + CHUNK_SIZE
  let lastRequest: IDBRequest | undefined
  for (const { key, value } of entries.slice(firstIndex, nextIndex)) {
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    lastRequest = store.put(text, key)
  }

  const hasMore = nextIndex < entries.length
  // the transaction stays open until this callback has returned, so the next chunk is still a part of it
  if (lastRequest && hasMore) lastRequest.onsuccess = () => writeEntries(store, entries, nextIndex)
}

export const keptTexts: KeptTexts = {
  write: (entries, removedKeys = [], condition) =>
    changeStore(store => {
      for (const key of removedKeys) store.delete(key)
      writeEntries(store, entries)
    }, condition),

  async read(...keyPrefixes) {
    const requests = await runTransaction('readonly', store =>
      keyPrefixes.map(prefix => {
        const range = getKeyRange(prefix)
        return { keys: store.getAllKeys(range), texts: store.getAll(range) }
      }),
    )

    // the transaction has ended, so all requests have results
    const textsByKey = new Map<string, string>()
    for (const { keys, texts } of requests) {
      for (const [index, key] of keys.result.entries()) textsByKey.set(String(key), texts.result[index])
    }
    return textsByKey
  },

  async remove(prefix, otherPrefix, condition) {
    await changeStore(store => {
      store.delete(getKeyRange(prefix))
      store.delete(getKeyRange(otherPrefix))
    }, condition)
  },
}
