/** The products, categories and suppliers that one desk has added, changed or deleted. All desks start with the same ones. */

import type { Row } from '../protocol/http.ts'
import { deskState } from '../protocol/kept.ts'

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
   * "1" for a price level of another product, otherwise "0". Packages have "0" too, so documents that search for "0" also find packages.
   */
  bigType: string
  /** The id of the product that a big package or a price level belongs to. */
  smallGoodsId: string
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
  /** The price basis of orders. `deliveryPeriod` is the delivery time in days. */
  purchasePrice: string
  deliveryPeriod: number
  linker: string
  phone: string
}

/** One desk's changes to a list that all desks share. */
export class DeskChanges<T extends { id: string }> {
  readonly #added = new Map<string, T>()
  readonly #changed = new Map<string, T>()
  readonly #deleted = new Map<string, T>()

  add(one: T): void {
    this.#added.set(one.id, one)
  }
  change(one: T): void {
    const known = this.#added.has(one.id) ? this.#added : this.#changed
    known.set(one.id, one)
  }
  delete(one: T): void {
    this.#deleted.set(one.id, one)
  }

  get added(): T[] {
    return [...this.#added.values()]
  }
  get deleted(): readonly T[] {
    return [...this.#deleted.values()]
  }
  isAdded = (id: unknown): boolean => this.#added.has(String(id))
  isDeleted = (id: unknown): boolean => this.#deleted.has(String(id))
  /** Returns an added or changed row, even if it was deleted later, because documents still contain it. */
  get = (id: unknown): T | undefined => this.#added.get(String(id)) ?? this.#changed.get(String(id))

  /** Applies the changes to the shared list. Added rows come first. */
  applyTo(shared: readonly T[]): readonly T[] {
    if (this.#added.size + this.#changed.size + this.#deleted.size === 0) return shared
    const all = [...this.added.reverse(), ...shared.map(one => this.#changed.get(one.id) ?? one)]
    return all.filter(one => !this.#deleted.has(one.id))
  }
}

export class Catalogue {
  readonly goods = new DeskChanges<Goods>()
  readonly categories = new DeskChanges<Category>()
  readonly suppliers = new DeskChanges<Supplier>()
  /** Complete product records that were saved on this desk, by product id; see records.ts. */
  readonly records = new Map<string, Row>()
  /** Prices that documents have changed since the product's record was saved, by product id. */
  readonly prices = new Map<string, Row>()
  #lastId = 90_000

  newId = (): string => String(++this.#lastId)
}

export const getCatalogue = deskState(() => new Catalogue())
