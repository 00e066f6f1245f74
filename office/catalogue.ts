/** What a desk has made of the goods, categories and suppliers that all desks begin with. */

import type { Category, Goods } from './goods.ts'
import type { Row } from './http.ts'
import type { Supplier } from './master.ts'

/** What differs from a shared list on one desk. As long as nothing does, nothing is kept. */
export class Changes<T extends { id: string }> {
  readonly #changed = new Map<string, T>()
  /** Documents still know what has been deleted since. */
  readonly #deleted = new Map<string, T>()

  set(one: T): void {
    const known = this.#deleted.has(one.id) ? this.#deleted : this.#changed
    known.set(one.id, one)
  }
  delete(one: T): void {
    this.#changed.delete(one.id)
    this.#deleted.set(one.id, one)
  }

  get deleted(): readonly T[] {
    return [...this.#deleted.values()]
  }
  isDeleted = (id: unknown): boolean => this.#deleted.has(String(id))
  get = (id: unknown): T | undefined => this.#changed.get(String(id)) ?? this.#deleted.get(String(id))
  find(fits: (one: T) => boolean): T | undefined {
    for (const one of this.#changed.values()) if (fits(one)) return one
    return this.deleted.find(fits)
  }

  /** The list as it is on this desk: what was made here comes first. */
  over(shared: readonly T[]): readonly T[] {
    if (this.#changed.size + this.#deleted.size === 0) return shared
    const made = new Map(this.#changed)
    const left = shared.flatMap(one => {
      made.delete(one.id)
      return this.#deleted.has(one.id) ? [] : (this.#changed.get(one.id) ?? one)
    })
    return [...[...made.values()].reverse(), ...left]
  }
}

export class Catalogue {
  readonly goods = new Changes<Goods>()
  readonly categories = new Changes<Category>()
  readonly suppliers = new Changes<Supplier>()
  /** All that was saved of a goods, by its id; see goods-records.ts. */
  readonly records = new Map<string, Row>()
  #lastId = 90_000

  newId = (): string => String(++this.#lastId)
}

let open = new Catalogue()

/** The catalogue of the desk whose request is being answered. That happens in one go, so no other can come between. */
export const current = (): Catalogue => open
export function openCatalogue(one: Catalogue): void {
  open = one
}
