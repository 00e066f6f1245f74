/**
 * What is kept for each desk: everything that one developer or one test can change, and no other sees.
 * `const labels = kept(exampleLabels)` begins as the examples on every desk; `labels()` are those of the desk whose
 * request is being answered. That happens in one go, so no other can come between.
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
