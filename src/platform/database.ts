/** How long to wait for the database to open, in milliseconds. Safari 14 may never open it; the next operation then tries again. */
const OPENING_TIMEOUT = 5000

/**
 * Returns a function that runs transactions on the store `name`, the only store in its database. It passes the store to `operation`. If
 * `operation` returns a request, the caller can read its result after the transaction. `fill` writes the first entries into a new store.
 */
export function createTransactionRunner(database: string, name: string, fill?: (store: IDBObjectStore) => void) {
  let connection: Promise<IDBDatabase> | undefined
  // the browser may close the connection, and the next transaction then opens the database again
  const forgetConnection = () => {
    connection = undefined
  }
  const createStore = (newDatabase: IDBDatabase) => {
    const store = newDatabase.createObjectStore(name)
    fill?.(store)
  }

  return async <T>(mode: IDBTransactionMode, operation: (store: IDBObjectStore) => T): Promise<T> => {
    connection ??= openDatabase(database, createStore, forgetConnection)
    const openedDatabase = await connection
    // `strict` waits until the data is on the disk, because the battery may run out at any time
    const transaction = openedDatabase.transaction(name, mode, { durability: 'strict' })
    const result = operation(transaction.objectStore(name))
    await waitUntilCompleted(transaction)
    return result
  }
}

const waitUntilCompleted = (transaction: IDBTransaction): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
  })

type StoreCreator = (database: IDBDatabase) => void

/**
 * Opens a database. If the page can't open it, tries again from an iframe. Calls `onClose` if the database doesn't open, or when the
 * browser closes the connection.
 */
function openDatabase(name: string, createStore: StoreCreator, onClose: () => void): Promise<IDBDatabase> {
  let frame: HTMLIFrameElement | undefined
  const cleanUp = () => {
    onClose()
    frame?.remove()
  }
  // iPhones close the database connections of an app in the background. After that, the page can't open new connections until it is
  // reloaded, but a new iframe can. The iframe has to stay in the page while its connection is used.
  const openFromIframe = () => {
    frame = addHiddenIframe()
    return openDatabaseFrom(frame.contentWindow!, name, createStore, cleanUp)
  }

  const connection = openDatabaseFrom(globalThis, name, createStore, cleanUp).catch(openFromIframe)
  const connectionOrTimeout = Promise.race([connection, rejectAfterTimeout()])
  // neither the page nor the iframe could open the database in time
  connectionOrTimeout.catch(cleanUp)
  return connectionOrTimeout
}

const rejectAfterTimeout = (): Promise<never> =>
  new Promise((_, reject) => {
    setTimeout(reject, OPENING_TIMEOUT, new Error('The database does not open'))
  })

function addHiddenIframe(): HTMLIFrameElement {
  const frame = document.createElement('iframe')
  frame.hidden = true
  document.body.append(frame)
  return frame
}

/** Opens a database with the `indexedDB` of the page or of an iframe. */
function openDatabaseFrom(
  scope: WindowOrWorkerGlobalScope,
  name: string,
  createStore: StoreCreator,
  onClose: () => void,
): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = scope.indexedDB.open(name, 1)
    opening.onupgradeneeded = () => createStore(opening.result)
    opening.onsuccess = () => {
      opening.result.onclose = onClose
      resolve(opening.result)
    }
    opening.onerror = () => reject(opening.error)
  })
}
