/** Safari 14 may never answer the first time: whoever waits goes on without, and the next one tries again. */
const LONGEST_OPENING = 5000

/**
 * A database with one store, opened when it is first used. What is asked of the store in one go is done together: all of it,
 * or nothing. `begin` fills a new one.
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
    // iPhones end the connections of an app that sleeps, and its page gets no others until it is loaded anew. A new frame in it
    // does, and has to stay there.
    const openInFrame = () => {
      frame = document.createElement('iframe')
      frame.hidden = true
      document.body.append(frame)
      return openIn(frame.contentWindow!)
    }
    const late = new Promise<never>((_, reject) => {
      setTimeout(reject, LONGEST_OPENING, new Error('The database does not open'))
    })
    const opened = Promise.race([openIn(globalThis).catch(openInFrame), late])
    opened.catch(end)
    return opened
  }

  return async <T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => T): Promise<T> => {
    connection ??= open()
    // on the disk, not only on its way there: a dead battery doesn't wait
    const transaction = (await connection).transaction(name, mode, { durability: 'strict' })
    const asked = ask(transaction.objectStore(name))
    return new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(asked)
      transaction.onabort = () => reject(transaction.error)
    })
  }
}
