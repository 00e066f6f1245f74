import { RequestError, type Row } from './http.ts'
import { isInDateRange, matchesQuery, type Page, paginate } from './search.ts'

/**
 * Records that users can create, change and delete. `defineDeskState(now => new Records(…))` creates separate records for each developer or
 * test.
 */
export class Records<T extends Row & { id: string }> {
  #all: readonly T[]
  #lastId = 80_000

  /** The name of these records in error messages, such as "客户" (customer). */
  constructor(
    readonly name: string,
    initialRecords: readonly T[],
  ) {
    this.#all = initialRecords
  }

  /** All records. Those that users have added come first. */
  get allRecords(): readonly T[] {
    return this.#all
  }

  getById(id: unknown): T {
    const found = this.#all.find(one => one.id === String(id))
    if (!found) throw new RequestError(`${this.name}不存在或已被删除`)
    return found
  }

  addRecord(values: Row): T {
    const record = { ...values, id: String(++this.#lastId) } as T
    this.#all = [record, ...this.#all]
    return record
  }

  /** Replaces the record that has the same id. */
  replaceRecord(newRecord: T): T {
    this.getById(newRecord.id)
    this.#all = this.#all.map(one => (one.id === newRecord.id ? newRecord : one))
    return newRecord
  }

  deleteById(id: unknown): void {
    const gone = this.getById(id)
    this.#all = this.#all.filter(one => one !== gone)
  }

  /** Returns one page of the records that match a query. `timeField` is the field to which the query's start and end dates refer. */
  getPage(query: Row, toRow: (one: T) => Row = one => one, timeField = 'createAt'): Page<Row> {
    const knownFields = new Set(this.#all.flatMap(one => Object.keys(one)))
    const found = this.#all.filter(
      one =>
        (!knownFields.has(timeField) || isInDateRange(one[timeField], query)) && matchesQuery(one, query, knownFields),
    )
    return paginate(found.map(toRow), query)
  }
}
