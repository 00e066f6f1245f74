/** Texts by key that outlive the app, too many or too long for the phone's key-value storage. */
export interface KeptTexts {
  /** Writes and removes together: all of it, or nothing. Rejects where the store is full or refused. */
  write(put: readonly (readonly [key: string, text: string])[], removed?: readonly string[]): Promise<void>
  /** All texts whose key begins so, by key. */
  read(prefix: string): Promise<Map<string, string>>
  /** Removes all texts whose keys begin so, together. */
  remove(...prefixes: readonly string[]): Promise<void>
}

const STORE = 'records'
const from = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

export const keptTexts: KeptTexts = {
  async write(put, removed = []) {
    await transact('readwrite', store => {
      for (const [key, text] of put) store.put(text, key)
      for (const key of removed) store.delete(key)
    })
  },

  async read(prefix) {
    const found: [IDBRequest<IDBValidKey[]>, IDBRequest<string[]>][] = []
    await transact('readonly', store => {
      found.push([store.getAllKeys(from(prefix)), store.getAll(from(prefix))])
    })
    const [keys, texts] = found[0]!
    return new Map(keys.result.map((key, at) => [String(key), texts.result[at]!]))
  },

  remove: (...prefixes) =>
    transact('readwrite', store => {
      for (const prefix of prefixes) store.delete(from(prefix))
    }),
}

let database: Promise<IDBDatabase> | undefined
/** Safari 14 may never answer the first time: whoever waits goes on without, and the next one tries again. */
const LONGEST_OPENING = 5000

function openDatabase(): Promise<IDBDatabase> {
  database ??= new Promise<IDBDatabase>((resolve, reject) => {
    const fail = (error: unknown) => {
      database = undefined
      reject(error)
    }
    const opening = indexedDB.open('work', 1)
    const late = setTimeout(fail, LONGEST_OPENING, new Error('The database does not open'))
    opening.onupgradeneeded = () => opening.result.createObjectStore(STORE)
    opening.onsuccess = () => {
      clearTimeout(late)
      // the system may end the connection while the app sleeps
      opening.result.onclose = () => (database = undefined)
      resolve(opening.result)
    }
    opening.onerror = () => fail(opening.error)
  })
  return database
}

async function transact(mode: IDBTransactionMode, work: (store: IDBObjectStore) => void): Promise<void> {
  // on the disk, not only on its way there: a dead battery doesn't wait
  const transaction = (await openDatabase()).transaction(STORE, mode, { durability: 'strict' })
  work(transaction.objectStore(STORE))
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
  })
}
