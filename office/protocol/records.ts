import { RequestError, type Row } from './http.ts'
import { isInDateRange, matchesQuery, type Page, paginate } from './search.ts'

/** Records that users can create, change and delete. `deskState(now => new Records(…))` gives each desk its own. */
export class Records<T extends Row & { id: string }> {
  #all: readonly T[]
  #lastId = 80_000

  /** Error messages use `name` for these records. */
  constructor(
    readonly name: string,
    initialRecords: readonly T[],
  ) {
    this.#all = initialRecords
  }

  /** All records. The newest one comes first. */
  get all(): readonly T[] {
    return this.#all
  }

  find(id: unknown): T {
    const found = this.#all.find(one => one.id === String(id))
    if (!found) throw new RequestError(`${this.name}不存在或已被删除`)
    return found
  }

  add(given: Row): T {
    const one = { ...given, id: String(++this.#lastId) } as T
    this.#all = [one, ...this.#all]
    return one
  }

  /** Replaces the record that has the same id. */
  replace(changed: T): T {
    this.find(changed.id)
    this.#all = this.#all.map(one => (one.id === changed.id ? changed : one))
    return changed
  }

  delete(id: unknown): void {
    const gone = this.find(id)
    this.#all = this.#all.filter(one => one !== gone)
  }

  /** Returns one page of the records that match a query. The query's dates refer to the field `timeField`. */
  page(query: Row, toRow: (one: T) => Row = one => one, timeField = 'createAt'): Page<Row> {
    const knownFields = new Set(this.#all.flatMap(one => Object.keys(one)))
    const found = this.#all.filter(
      one =>
        (!knownFields.has(timeField) || isInDateRange(one[timeField], query)) && matchesQuery(one, query, knownFields),
    )
    return paginate(found.map(toRow), query)
  }
}
