/** How long to wait for the database to open, in milliseconds. Safari 14 may never answer: the next operation then tries again. */
const OPENING_TIMEOUT = 5000

/**
 * Returns a function that runs a transaction on a database with a single store. The database is opened when it is first used. `begin` fills
 * a new store.
 */
export function openStore(database: string, name: string, begin?: (store: IDBObjectStore) => void) {
  let connection: Promise<IDBDatabase> | undefined

  function open(): Promise<IDBDatabase> {
    let frame: HTMLIFrameElement | undefined
    const end = () => {
      connection = undefined
      frame?.remove()
    }
    const openIn = (scope: WindowOrWorkerGlobalScope) =>
      new Promise<IDBDatabase>((resolve, reject) => {
        const opening = scope.indexedDB.open(database, 1)
        opening.onupgradeneeded = () => {
          const store = opening.result.createObjectStore(name)
          begin?.(store)
        }
        opening.onsuccess = () => {
          opening.result.onclose = end
          resolve(opening.result)
        }
        opening.onerror = () => reject(opening.error)
      })
    // iPhones close the database connections of an app in the background, and the page can't open new ones until it is reloaded. A new
    // iframe can, and has to stay in the page.
    const openInFrame = () => {
      frame = document.createElement('iframe')
      frame.hidden = true
      document.body.append(frame)
      return openIn(frame.contentWindow!)
    }
    const late = new Promise<never>((_, reject) => {
      setTimeout(reject, OPENING_TIMEOUT, new Error('The database does not open'))
    })
    const opened = Promise.race([openIn(globalThis).catch(openInFrame), late])
    opened.catch(end)
    return opened
  }

  return async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => T): Promise<T> => {
    connection ??= open()
    // `strict` waits until the data is on the disk: the battery may run out at any time
    const transaction = (await connection).transaction(name, mode, { durability: 'strict' })
    const asked = ask(transaction.objectStore(name))
    return new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(asked)
      transaction.onabort = () => reject(transaction.error)
    })
  }
}
