import { openStore } from './database'

/** So many texts are written at a time: a long document must not hold the user up. */
const SLICE = 250

/** What must still lie at a key for a change to be made: one of these texts, or nothing where one is `undefined`. */
export type Still = readonly [key: string, texts: readonly (string | undefined)[]]

/** Texts by key that outlive the app, too many or too long for the phone's key-value storage. */
export interface KeptTexts {
  /**
   * Writes and removes together: all of it, or nothing. Rejects where the store is full or refused. What is no text yet becomes
   * one when its turn comes. False, and nothing is done, where `still` doesn't hold.
   */
  write(
    put: readonly (readonly [key: string, text: string | object])[],
    removed?: readonly string[],
    still?: Still,
  ): Promise<boolean>
  /** All texts whose keys begin so, by key, as they lay there at one time. */
  read(...prefixes: readonly string[]): Promise<Map<string, string>>
  /** Removes all texts whose keys begin so, together, unless `still` doesn't hold. */
  remove(prefix: string, other: string, still?: Still): Promise<void>
}

/** Where the store says which one it is: one that was emptied is made anew, and is another. */
export const MADE = ' made'

const transact = openStore('work', 'records', store => store.put(String(Math.random()), MADE))

/**
 * On a full disk a browser throws away all that a site has stored, unless it has agreed to keep that. Chrome agrees without asking
 * its user, but only where he uses the site much: who is new there asks again with his next work. Older browsers can't be asked.
 */
export async function askToKeep(): Promise<void> {
  await navigator.storage?.persist?.()
}

const from = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/** Nobody else changes the store between the look at `still` and the end of the change. */
async function change(make: (store: IDBObjectStore) => void, still?: Still): Promise<boolean> {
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
          .slice(first, first + SLICE)
          .map(([key, text]) => store.put(typeof text === 'string' ? text : JSON.stringify(text), key))
        if (first + SLICE < put.length) asked[SLICE - 1]!.onsuccess = () => write(first + SLICE)
      }
      write(0)
    }, still),

  async read(...prefixes) {
    const ask = (store: IDBObjectStore) =>
      prefixes.map(from).map(range => [store.getAllKeys(range), store.getAll(range)] as const)
    const found = await transact('readonly', ask)
    return new Map(found.flatMap(([keys, texts]) => keys.result.map((key, at) => [String(key), texts.result[at]!])))
  },

  remove: async (prefix, other, still) =>
    void (await change(store => {
      for (const range of [prefix, other].map(from)) store.delete(range)
    }, still)),
}
