import { openStore } from './database'

/** Texts by key that outlive the app, too many or too long for the phone's key-value storage. */
export interface KeptTexts {
  /** Writes and removes together: all of it, or nothing. Rejects where the store is full or refused. */
  write(put: readonly (readonly [key: string, text: string])[], removed?: readonly string[]): Promise<void>
  /** All texts whose key begins so, by key. */
  read(prefix: string): Promise<Map<string, string>>
  /** Removes all texts whose keys begin so, together. */
  remove(...prefixes: readonly string[]): Promise<void>
}

const transact = openStore('work', 'records')
const from = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

export const keptTexts: KeptTexts = {
  write: (put, removed = []) =>
    transact('readwrite', store => {
      for (const [key, text] of put) store.put(text, key)
      for (const key of removed) store.delete(key)
    }),

  async read(prefix) {
    const range = from(prefix)
    const ask = (store: IDBObjectStore) => [store.getAllKeys(range), store.getAll(range)] as const
    const [keys, texts] = await transact('readonly', ask)
    return new Map(keys.result.map((key, at) => [String(key), texts.result[at]!]))
  },

  remove: (...prefixes) =>
    transact('readwrite', store => {
      for (const prefix of prefixes) store.delete(from(prefix))
    }),
}
