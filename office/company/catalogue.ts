/**
 * The products, categories and suppliers that one developer or test has added, changed or deleted. At first, everybody has the same ones.
 */

import { defineDeskState } from '../protocol/desk-state.ts'
import type { Row } from '../protocol/http.ts'

export interface Enumerated {
  key: string
  text: string
}

export interface Category {
  id: string
  no: string
  name: string
  parentId: string
  parentIds: string
  /** 0 for the top level. */
  level: number
  hasChildren: boolean
}

export interface Goods extends Row {
  id: string
  goodsId: string
  goodsItemId: string
  no: string
  code: string
  name: string
  categoryId: string
  state: Enumerated
  goodsType: Enumerated
  sellWay: Enumerated
  /**
   * "1" if this is a price level of another product, such as second-class apples. Otherwise "0", even for packages: a search for "0" also
   * finds these.
   */
  bigType: string
  /** The id of the base product, if this is a package or a price level of it. */
  smallGoodsId: string
  /** The number of base units in one unit of this product, such as 24 bottles in a box. */
  ratio: number
  hasManageStock?: boolean
  supplierIds: readonly string[]
  purchasePrice: number
  stockCost: number
}

export interface Supplier {
  id: string
  no: string
  name: string
  type: Enumerated
  state: Enumerated
  balanceMode: Enumerated
  settlePeriod: number
  storeInPrice: string
  storeOutPrice: string
  /** The kind of price with which new order lines start, such as "STOCK_COST". */
  purchasePrice: string
  /** The delivery time in days. */
  deliveryPeriod: number
  linker: string
  phone: string
}

/** The changes that one developer or test has made to a shared list. Nobody else sees them. */
export class DeskChanges<T extends { id: string }> {
  readonly #added = new Map<string, T>()
  readonly #changed = new Map<string, T>()
  readonly #deleted = new Map<string, T>()

  addEntry(entry: T): void {
    this.#added.set(entry.id, entry)
  }
  changeEntry(entry: T): void {
    const known = this.#added.has(entry.id) ? this.#added : this.#changed
    known.set(entry.id, entry)
  }
  deleteEntry(entry: T): void {
    this.#deleted.set(entry.id, entry)
  }

  get addedEntries(): T[] {
    return [...this.#added.values()]
  }
  get deletedEntries(): readonly T[] {
    return [...this.#deleted.values()]
  }
  isAdded = (id: unknown): boolean => this.#added.has(String(id))
  isDeleted = (id: unknown): boolean => this.#deleted.has(String(id))
  /** Returns an added or changed entry, even if it was deleted later, because documents may still contain it. */
  findEntry = (id: unknown): T | undefined => this.#added.get(String(id)) ?? this.#changed.get(String(id))

  /** Returns the shared list with these changes. Added entries come first. */
  applyChangesTo(shared: readonly T[]): readonly T[] {
    if (this.#added.size + this.#changed.size + this.#deleted.size === 0) return shared
    const all = [...this.addedEntries.reverse(), ...shared.map(one => this.#changed.get(one.id) ?? one)]
    return all.filter(one => !this.#deleted.has(one.id))
  }
}

export class Catalogue {
  readonly goods = new DeskChanges<Goods>()
  readonly categories = new DeskChanges<Category>()
  readonly suppliers = new DeskChanges<Supplier>()
  /** The product records that users have saved, by product id. Other products have generated records; see records.ts. */
  readonly records = new Map<string, Row>()
  /** Prices that documents have changed since the last save of the product record, by product id. */
  readonly prices = new Map<string, Row>()
  #lastId = 90_000

  createId = (): string => String(++this.#lastId)
}

export const getCatalogue = defineDeskState(() => new Catalogue())
