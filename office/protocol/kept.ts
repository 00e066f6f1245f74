/**
 * Data that each desk has for itself. A desk is the server as one developer or one test sees it. `const labels = deskState(exampleLabels)`
 * declares such data. `labels()` returns it for the desk of the current request, and creates it from the examples on the first call.
 * One global variable for the current desk is enough, because handlers are synchronous.
 */

type Shelf = Map<unknown, unknown>

export const newShelf = (): Shelf => new Map()

let open = newShelf()
let clock = () => new Date()

export function openShelf(shelf: Shelf, now: () => Date): void {
  open = shelf
  clock = now
}

export function kept<T>(begin: (now: Date) => T): () => T {
  return () => {
    if (!open.has(begin)) open.set(begin, begin(clock()))
    return open.get(begin) as T
  }
}
