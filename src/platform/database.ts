/** How long to wait for the database to open, in milliseconds. Safari 14 may never open it; the next operation then tries again. */
const OPENING_TIMEOUT = 5000

/**
 * Returns a function that runs transactions on the store `name`, the only store in its database. The database is opened when the returned
 * function is first called. `fill` writes the first entries into a new store.
 */
export function createTransactionRunner(database: string, name: string, fill?: (store: IDBObjectStore) => void) {
  let connection: Promise<IDBDatabase> | undefined

  function openDatabase(): Promise<IDBDatabase> {
    let frame: HTMLIFrameElement | undefined
    const forgetConnection = () => {
      connection = undefined
      frame?.remove()
    }

    const openDatabaseFrom = (scope: WindowOrWorkerGlobalScope) =>
      new Promise<IDBDatabase>((resolve, reject) => {
        const opening = scope.indexedDB.open(database, 1)
        opening.onupgradeneeded = () => {
          const store = opening.result.createObjectStore(name)
          fill?.(store)
        }
        opening.onsuccess = () => {
          opening.result.onclose = forgetConnection
          resolve(opening.result)
        }
        opening.onerror = () => reject(opening.error)
      })

    // iPhones close the database connections of an app in the background. After that, the page can't open new connections until it is
    // reloaded, but a new iframe can. The iframe has to stay in the page while its connection is used.
    const openDatabaseInIframe = () => {
      frame = document.createElement('iframe')
      frame.hidden = true
      document.body.append(frame)
      return openDatabaseFrom(frame.contentWindow!)
    }

    const timeout = new Promise<never>((_, reject) => {
      setTimeout(reject, OPENING_TIMEOUT, new Error('The database does not open'))
    })
    const opened = Promise.race([openDatabaseFrom(globalThis).catch(openDatabaseInIframe), timeout])
    opened.catch(forgetConnection)
    return opened
  }

  return async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => T): Promise<T> => {
    connection ??= openDatabase()
    const openedDatabase = await connection
    // `strict` waits until the data is on the disk, because the battery may run out at any time
    const transaction = openedDatabase.transaction(name, mode, { durability: 'strict' })
    const result = ask(transaction.objectStore(name))
    return new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(result)
      transaction.onabort = () => reject(transaction.error)
    })
  }
}
