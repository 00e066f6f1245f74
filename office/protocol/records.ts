import { Refusal, type Row } from './http.ts'
import { inDays, matches, type Page, paged } from './search.ts'

/** Records that the app can make, change and delete. Each desk has its own: `kept(now => new Records(…))`. */
export class Records<T extends Row & { id: string }> {
  #all: readonly T[]
  #lastId = 80_000

  /** A refusal calls them by their name. */
  constructor(
    readonly name: string,
    first: readonly T[],
  ) {
    this.#all = first
  }

  /** What was made last comes first. */
  get all(): readonly T[] {
    return this.#all
  }

  find(id: unknown): T {
    const found = this.#all.find(one => one.id === String(id))
    if (!found) throw new Refusal(`${this.name}不存在或已被删除`)
    return found
  }

  add(given: Row): T {
    const one = { ...given, id: String(++this.#lastId) } as T
    this.#all = [one, ...this.#all]
    return one
  }

  /** Keeps a record in the place of the one with its id. */
  put(changed: T): T {
    this.find(changed.id)
    this.#all = this.#all.map(one => (one.id === changed.id ? changed : one))
    return changed
  }

  delete(id: unknown): void {
    const gone = this.find(id)
    this.#all = this.#all.filter(one => one !== gone)
  }

  /** One page of those that fit every search field; `time` is the field by which a list asks for days. */
  page(query: Row, shown: (one: T) => Row = one => one, time = 'createAt'): Page<Row> {
    const known = new Set(this.#all.flatMap(one => Object.keys(one)))
    const found = this.#all.filter(one => (!known.has(time) || inDays(one[time], query)) && matches(one, query, known))
    return paged(found.map(shown), query)
  }
}
