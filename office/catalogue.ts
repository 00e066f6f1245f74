/** What a desk has changed of the goods and their categories. */

import type { Category, Goods } from './goods.ts'
import type { Row } from './http.ts'

export class Catalogue {
  /** Made, changed, or deleted (undefined), by id. */
  readonly goods = new Map<string, Goods | undefined>()
  readonly categories = new Map<string, Category | undefined>()
  /** All that was saved of a goods, by its id. */
  readonly records = new Map<string, Row>()
  /** Deleted goods: their numbers and barcodes can't be given again. */
  readonly bin: Goods[] = []
  #lastId = 90_000

  newId = (): string => String(++this.#lastId)
}

let open = new Catalogue()

/** A request is answered in one go, so the catalogue of the desk that it came to can stand here meanwhile. */
export const current = (): Catalogue => open
export function openCatalogue(one: Catalogue): void {
  open = one
}

/** A list as the desk has changed it: what it has made comes first. */
export function overlaid<T extends { id: string }>(
  rows: readonly T[],
  changed: ReadonlyMap<string, T | undefined>,
): readonly T[] {
  if (changed.size === 0) return rows
  const known = new Set(rows.map(({ id }) => id))
  const made = [...changed.values()].filter(one => one !== undefined && !known.has(one.id)).reverse() as T[]
  return [...made, ...rows.flatMap(one => (changed.has(one.id) ? (changed.get(one.id) ?? []) : one))]
}
